/** For work that nobody waits for: a failure is logged behind the given text. */
export function inBackground(work: Promise<unknown>, failure: string): void {
  work.catch((error: unknown) => console.error(failure, error));
}
