/** The answer, or this failure when it takes too long. The work goes on all the same. */
export async function inTime<Answer>(
  answer: Promise<Answer>,
  milliseconds: number,
  tooLate: Error,
): Promise<Answer> {
  const { promise, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(reject, milliseconds, tooLate);
  try {
    return await Promise.race([answer, promise]);
  } finally {
    clearTimeout(timer);
  }
}
