import { KeychainTimeoutError } from "../../lib/failures.ts";
import type { EntryFactory, KeychainEntry } from "./keychain-entry.ts";

export const DEFAULT_KEYCHAIN_TIMEOUT_MS = 15_000;

export type KeychainCalls = ReturnType<typeof createKeychainCalls>;

/** Texts by account. Every call is bounded in time. */
export function createKeychainCalls(options: {
  readonly service: string;
  readonly entryFactory: EntryFactory;
  readonly timeoutMs: number;
  readonly timeoutError?: () => KeychainTimeoutError;
}) {
  const { service, entryFactory, timeoutMs } = options;
  const entries = new Map<string, KeychainEntry>();
  let unanswered: Promise<void> | undefined;

  function entryOf(account: string): KeychainEntry {
    const entry = entries.get(account) ?? entryFactory(service, account);
    entries.set(account, entry);
    return entry;
  }

  /**
   * A call without an answer, as a rule one that waits for the user, goes on and keeps its worker
   * thread. The system runs later calls only after it, so they wait here and use up no thread.
   */
  async function call<T>(
    account: string,
    run: (entry: KeychainEntry, signal: AbortSignal) => Promise<T>,
  ): Promise<T> {
    const tooLate = options.timeoutError?.() ?? new KeychainTimeoutError(account, timeoutMs);
    const { promise: timeout, reject } = Promise.withResolvers<never>();
    const controller = new AbortController();
    const timer = setTimeout(() => {
      reject(tooLate);
      controller.abort(tooLate);
    }, timeoutMs);
    try {
      while (unanswered) await Promise.race([unanswered, timeout]);
      const running = run(entryOf(account), controller.signal);
      try {
        return await Promise.race([running, timeout]);
      } finally {
        if (controller.signal.aborted) hold(running);
      }
    } finally {
      clearTimeout(timer);
    }
  }

  function hold(running: Promise<unknown>): void {
    const settled = running.then(
      () => undefined,
      () => undefined,
    );
    const held = Promise.all([unanswered, settled]).then(() => {
      if (unanswered === held) unanswered = undefined;
    });
    unanswered = held;
  }

  const erase = async (account: string) => {
    await call(account, (entry, signal) => entry.deletePassword(signal));
  };
  return {
    read: async (account: string, wasStored?: boolean): Promise<string | null> =>
      entryOf(account).known?.() ??
      (await call(account, (entry, signal) => entry.getPassword(signal, wasStored))) ??
      null,
    write: async (account: string, value: string) => {
      await call(account, (entry, signal) => entry.setPassword(value, signal));
    },
    /** Fails when the secret may still be there. */
    erase,
    /** As `erase`, for what may stay behind. */
    remove: (account: string) => erase(account).catch(() => undefined),
  };
}
