/** Runs one after another in the order asked; a failed one doesn't hold up the next. */
export type OneByOne = <T>(run: () => Promise<T>) => Promise<T>;

export function oneByOne(): OneByOne {
  let last: Promise<unknown> = Promise.resolve();
  return (run) => {
    const result = last.then(run);
    last = result.catch(() => undefined);
    return result;
  };
}
