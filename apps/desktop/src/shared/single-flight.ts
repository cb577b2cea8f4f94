/** Joins callers: while a run is under way, a further call gets the same promise. */
export function singleFlight<Args extends readonly unknown[], Result>(
  run: (...args: Args) => Promise<Result>,
): ((...args: Args) => Promise<Result>) & { readonly running: () => Promise<Result> | undefined } {
  let current: Promise<Result> | undefined;
  const joined = (...args: Args): Promise<Result> => {
    current ??= run(...args).finally(() => {
      current = undefined;
    });
    return current;
  };
  return Object.assign(joined, { running: () => current });
}
