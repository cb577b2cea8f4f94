/** One secret of the system's keychain. */
export interface KeychainEntry {
  getPassword(signal: AbortSignal): Promise<string | null | undefined>;
  setPassword(password: string, signal: AbortSignal): Promise<unknown>;
  deletePassword(signal: AbortSignal): Promise<unknown>;
}

export type EntryFactory = (service: string, account: string) => KeychainEntry;

/** The operating system's own keychain, reached through a native module that loads on first use. */
export const nativeEntryFactory: EntryFactory = (service, account) => {
  const open = async () => {
    const { AsyncEntry } = await import("@napi-rs/keyring");
    // Without a Secret Service the module would fall back to a store that forgets at reboot.
    return new AsyncEntry(service, account, { linux: { store: "secret-service" } });
  };
  return {
    getPassword: async (signal) => (await open()).getPassword(signal),
    setPassword: async (password, signal) => (await open()).setPassword(password, signal),
    deletePassword: async (signal) => (await open()).deletePassword(signal),
  };
};
