import { createLatest } from "../../../shared/latest.ts";
import { secretServiceEntry } from "./secret-service.ts";

/** One secret of the system's keychain. */
export interface KeychainEntry {
  /** Fails rather than find nothing where something was stored and can't be searched for now. */
  getPassword(signal: AbortSignal, wasStored?: boolean): Promise<string | null | undefined>;
  setPassword(password: string, signal: AbortSignal): Promise<unknown>;
  deletePassword(signal: AbortSignal): Promise<unknown>;
  /** What it holds, if that can be told without asking. */
  known?(): string | undefined;
}

export type EntryFactory = (service: string, account: string) => KeychainEntry;

/** The operating system's own keychain, reached through a native module that loads on first use. */
export const nativeEntryFactory: EntryFactory = (service, account) => {
  if (process.platform === "linux") return remembered(secretServiceEntry(service, account));
  const entry = import("@napi-rs/keyring").then(
    ({ AsyncEntry }) => new AsyncEntry(service, account),
  );
  return remembered({
    getPassword: async (signal) => (await entry).getPassword(signal),
    setPassword: async (password, signal) => (await entry).setPassword(password, signal),
    deletePassword: async (signal) => (await entry).deletePassword(signal),
  });
};

/**
 * Many keychains lock themselves after a while or with the screen. The HQ runs on, and nobody should
 * have to unlock them again for each request to it.
 */
function remembered(entry: KeychainEntry): KeychainEntry {
  const latest = createLatest();
  let text: string | undefined;
  async function change(write: Promise<unknown>, next?: string): Promise<void> {
    latest.outdate();
    // A keychain that refuses what it holds already still holds it.
    if (text !== next) text = undefined;
    await write;
    latest.outdate();
    text = next;
  }
  return {
    known: () => text,
    async getPassword(signal, wasStored) {
      const reading = latest.begin();
      const found = await entry.getPassword(signal, wasStored);
      if (reading.isNews()) text = found ?? undefined;
      return found;
    },
    setPassword: (password, signal) => change(entry.setPassword(password, signal), password),
    deletePassword: (signal) => change(entry.deletePassword(signal)),
  };
}
