/** The result, or the fallback when the work fails or takes too long; it then goes on unheard. */
export async function bounded<T, Fallback>(
  work: () => Promise<T>,
  fallback: Fallback,
  milliseconds: number,
): Promise<T | Fallback> {
  let timer: NodeJS.Timeout | undefined;
  const tooLate = new Promise<Fallback>((resolve) => {
    timer = setTimeout(resolve, milliseconds, fallback);
  });
  try {
    return await Promise.race([work(), tooLate]);
  } catch {
    return fallback;
  } finally {
    clearTimeout(timer);
  }
}
