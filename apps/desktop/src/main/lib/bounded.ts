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

/** The result, or a failure with this message when the work takes too long. */
export async function within<T>(
  work: Promise<T>,
  milliseconds: number,
  message: string,
): Promise<T> {
  const { promise: tooLate, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new Error(message)), milliseconds);
  try {
    return await Promise.race([work, tooLate]);
  } finally {
    clearTimeout(timer);
  }
}
