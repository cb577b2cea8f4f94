export interface SoleFlow {
  /** Runs after the flow before it, which it cancels, has ended. */
  run<T>(flow: (cancelled: AbortSignal) => Promise<T>): Promise<T>;
  cancel(): void;
}

/** At most one sign-in of a provider runs at a time. */
export function createSoleFlow(): SoleFlow {
  let latest = { cancel: new AbortController(), ended: Promise.resolve() };
  return {
    async run(flow) {
      const previous = latest;
      const { promise: ended, resolve: end } = Promise.withResolvers<void>();
      const cancel = new AbortController();
      latest = { cancel, ended };
      previous.cancel.abort();
      await previous.ended;
      try {
        return await flow(cancel.signal);
      } finally {
        end();
      }
    },
    cancel: () => latest.cancel.abort(),
  };
}
