import { secretServiceEntry } from "./secret-service.ts";

/** One secret of the system's keychain. */
export interface KeychainEntry {
  getPassword(signal: AbortSignal): Promise<string | null | undefined>;
  setPassword(password: string, signal: AbortSignal): Promise<unknown>;
  deletePassword(signal: AbortSignal): Promise<unknown>;
}

export type EntryFactory = (service: string, account: string) => KeychainEntry;

/** The operating system's own keychain, reached through a native module that loads on first use. */
export const nativeEntryFactory: EntryFactory = (service, account) => {
  if (process.platform === "linux") return secretServiceEntry(service, account);
  const entry = import("@napi-rs/keyring").then(
    ({ AsyncEntry }) => new AsyncEntry(service, account),
  );
  return {
    getPassword: async (signal) => (await entry).getPassword(signal),
    setPassword: async (password, signal) => (await entry).setPassword(password, signal),
    deletePassword: async (signal) => (await entry).deletePassword(signal),
  };
};
