import { errorMessage } from "../../lib/error-message.ts";
import { quietDelay } from "../../lib/timers.ts";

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
    getPassword: (signal) => patiently(signal, async () => (await open()).getPassword(signal)),
    setPassword: (password, signal) =>
      patiently(signal, async () => (await open()).setPassword(password, signal)),
    deletePassword: (signal) =>
      patiently(signal, async () => (await open()).deletePassword(signal)),
  };
};

/**
 * On Linux the module gives the keychain two seconds, and a busy computer may need more. How long to
 * wait is up to the caller.
 */
async function patiently<T>(signal: AbortSignal, call: () => Promise<T>): Promise<T> {
  while (true) {
    try {
      return await call();
    } catch (error) {
      if (!errorMessage(error).includes("Did not receive a reply")) throw error;
    }
    // Opening an entry holds up the whole process, which has other work to do.
    await quietDelay(500, signal);
    signal.throwIfAborted();
  }
}
