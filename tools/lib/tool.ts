/**
 * Runs a tool to its end, which Ctrl+C brings about too. What the tool has started by then is ended
 * in either case, the newest first.
 */
export async function runTool(
  work: (atEnd: AsyncDisposableStack) => Promise<number>,
  { codeWhenInterrupted = 130 } = {},
): Promise<never> {
  const atEnd = new AsyncDisposableStack();
  const interruption = Promise.withResolvers<number>();
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.on(signal, () => interruption.resolve(codeWhenInterrupted));
  }
  const fail = (error: Error) => {
    console.error(`\n${error.message}`);
    return 1;
  };
  const code = await Promise.race([work(atEnd), interruption.promise]).catch(fail);
  await atEnd.disposeAsync().catch(fail);
  process.exit(code);
}
