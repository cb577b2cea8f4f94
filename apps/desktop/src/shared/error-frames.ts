/** A stack begins with the error's message, which may quote what a user or an agent wrote. */
export function framesOf({ stack, message }: Error): string | undefined {
  if (typeof stack !== "string") return undefined;
  const start = stack.indexOf(message);
  const frames = start < 0 ? stack : stack.slice(start + message.length);
  return frames
    .split("\n")
    .filter((line) => /^\s*at /.test(line))
    .join("\n");
}
