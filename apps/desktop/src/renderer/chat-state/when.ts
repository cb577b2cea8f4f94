interface Watched {
  readonly subscribe: (listener: () => void) => () => void;
}

/** Resolves as soon as something is true that these stores tell of. */
export const when = (isDue: () => boolean, ...stores: readonly Watched[]): Promise<void> =>
  new Promise((resolve) => {
    const check = () => {
      if (!isDue()) return;
      for (const stop of stops) stop();
      resolve();
    };
    const stops = stores.map((store) => store.subscribe(check));
    check();
  });
