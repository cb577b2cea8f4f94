import { join } from "node:path";
import type { TokenStorage } from "@clerk/electron";
import { safeStorage } from "electron";
import { ACCOUNT_TOKEN_KEY } from "../../shared/account.ts";
import { oneByOne } from "../../shared/one-by-one.ts";
import { isRecord, parseJson, textOf } from "../../shared/records.ts";
import { replaceFile } from "../lib/atomic-file.ts";
import { errorMessage } from "../lib/error-message.ts";
import { readSmallFile, unlessMissing } from "../lib/files.ts";

/** Stands before each token, as in the SDK's own storage: older versions keep the file with that. */
const ENCRYPTED = "enc:";

/** Keeps the account's token for the SDK, and makes up for a keychain that was locked. */
export interface AccountTokenStorage extends TokenStorage {
  /** The page will ask for the stored token first of all; its key is fetched while it loads. */
  readAhead(): Promise<unknown>;
  /**
   * Stores what a locked keychain has not taken, if anybody was signed in since the start. Otherwise
   * true when there is an earlier sign-in that it kept back.
   */
  keychainOpened(wasSignedIn: boolean): Promise<boolean>;
}

export function openTokenStorage(userDataDir: string): AccountTokenStorage {
  const path = join(userDataDir, "clerk-tokens.json");
  const inTurn = oneByOne();
  /** What the page has given since the start. While the keychain is locked, the disk lacks it. */
  const newest = new Map<string, string>();

  /** A damaged file holds no token that anybody could use: the next sign-in replaces it. */
  async function read(): Promise<Record<string, unknown>> {
    const tokens = parseJson(await unlessMissing(readSmallFile(path)));
    return isRecord(tokens) ? tokens : {};
  }

  const change = (key: string, token: string | undefined) =>
    inTurn(async () => {
      const text = JSON.stringify({ ...(await read()), [key]: token });
      await replaceFile(path, text, { mode: 0o600 });
    });

  /** Null while the keychain is locked. */
  async function getStored(key: string): Promise<string | null> {
    const token = textOf((await inTurn(read))[key]);
    if (!token.startsWith(ENCRYPTED)) return null;
    return decrypt(token.slice(ENCRYPTED.length)).catch(() => null);
  }

  /** What the keychain or the disk doesn't take counts until the application ends. */
  async function setItem(key: string, value: string): Promise<void> {
    newest.set(key, value);
    const token = await encrypt(value).catch(() => null);
    if (token === null || newest.get(key) !== value) return;
    await change(key, ENCRYPTED + token).catch((error: unknown) => {
      console.warn(`[km] could not store the sign-in: ${errorMessage(error)}`);
    });
  }

  return {
    getItem: async (key) => newest.get(key) ?? getStored(key),
    setItem,
    async removeItem(key) {
      newest.delete(key);
      await change(key, undefined);
    },
    readAhead: () => getStored(ACCOUNT_TOKEN_KEY),

    async keychainOpened(wasSignedIn) {
      const token = newest.get(ACCOUNT_TOKEN_KEY);
      if (token === undefined) return false;
      const stored = await getStored(ACCOUNT_TOKEN_KEY);
      if (token === stored) return false;
      if (wasSignedIn) await setItem(ACCOUNT_TOKEN_KEY, token);
      if (wasSignedIn || !stored) return false;
      newest.delete(ACCOUNT_TOKEN_KEY);
      return true;
    },
  };
}

/** The older calls block, but a Mac gives the newer ones to signed applications alone. */
const hasAsyncCalls = () => safeStorage.isAsyncEncryptionAvailable().catch(() => false);

async function encrypt(text: string): Promise<string> {
  const isAsync = await hasAsyncCalls();
  const bytes = isAsync ? safeStorage.encryptStringAsync(text) : safeStorage.encryptString(text);
  return (await bytes).toString("base64");
}

async function decrypt(token: string): Promise<string> {
  const bytes = Buffer.from(token, "base64");
  if (!(await hasAsyncCalls())) return safeStorage.decryptString(bytes);
  return (await safeStorage.decryptStringAsync(bytes)).result;
}
