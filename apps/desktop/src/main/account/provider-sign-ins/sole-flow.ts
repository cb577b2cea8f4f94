/** At most one sign-in of a provider runs at a time. One that is cancelled fails with `message`. */
export function createSoleFlow(message: string) {
  let latest = { cancel: new AbortController(), ended: Promise.resolve() };
  const cancelLatest = () => latest.cancel.abort(new Error(message));
  return {
    /** Runs after the flow before it, which it cancels, has ended. */
    async run<T>(flow: (cancelled: AbortSignal) => Promise<T>): Promise<T> {
      cancelLatest();
      const previous = latest.ended;
      const { promise: ended, resolve: end } = Promise.withResolvers<void>();
      const cancel = new AbortController();
      latest = { cancel, ended };
      await previous;
      try {
        return await flow(cancel.signal);
      } finally {
        end();
      }
    },
    cancel: cancelLatest,
  };
}
