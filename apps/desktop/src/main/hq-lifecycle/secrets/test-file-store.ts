import { readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isRecord } from "../../../shared/records.ts";
import { unlessMissing } from "../../lib/files.ts";
import { quietDelay } from "../../lib/timers.ts";
import type { EntryFactory } from "../keychain/keychain-entry.ts";
import { inTurnsOn, type Secrets, secretEntries } from "./secret-file.ts";
import { writeAtomic } from "./store-files.ts";

const TEST_KEYCHAIN_HOLD_FILE = "keychain-hold";
const HOLD_POLL_MS = 250;

/** A keychain for test runs: a plain file. */
export const createFileEntryFactory = (file: string): EntryFactory =>
  secretEntries(
    inTurnsOn({
      load: () => load(file),
      save: (secrets) => writeAtomic(file, JSON.stringify(secrets)),
    }),
  );

/** Whether the service holds the account, or any account. */
export async function fileSecretExists(file: string, service: string, account?: string) {
  const accounts = (await load(file))[service] ?? {};
  return account ? typeof accounts[account] === "string" : Object.keys(accounts).length > 0;
}

/**
 * Plays a keychain that doesn't answer. Each line of the hold file, which lies beside the test
 * file, holds up the accounts that begin with it; "*" holds up all.
 */
export function holdTestEntries(entries: EntryFactory, file: string): EntryFactory {
  const holdFile = join(dirname(file), TEST_KEYCHAIN_HOLD_FILE);
  return (service, account) => {
    const entry = entries(service, account);
    const released = async () => {
      while (await isHeld(holdFile, account)) await quietDelay(HOLD_POLL_MS);
      return entry;
    };
    return {
      getPassword: async (signal) => (await released()).getPassword(signal),
      setPassword: async (value, signal) => (await released()).setPassword(value, signal),
      deletePassword: async (signal) => (await released()).deletePassword(signal),
    };
  };
}

async function isHeld(holdFile: string, account: string): Promise<boolean> {
  const text = await readFile(holdFile, "utf8").catch(() => "");
  const lines = text.split("\n").map((line) => line.trim());
  return lines.some((line) => line === "*" || (line !== "" && account.startsWith(line)));
}

async function load(file: string): Promise<Secrets> {
  const value: unknown = JSON.parse((await unlessMissing(readFile(file, "utf8"))) ?? "{}");
  return isRecord(value) ? (value as Secrets) : {};
}
