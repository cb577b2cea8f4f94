const MAX_CAUSE_DEPTH = 3;

/** The text of anything that is logged. Errors show their status, code and causes, never a stack. */
export const formatLogArg = (value: unknown): string => format(value, 0);

function format(value: unknown, depth: number): string {
  if (typeof value === "string") return value;
  try {
    return value instanceof Error
      ? formatError(value, depth)
      : (JSON.stringify(value) ?? String(value));
  } catch {
    return plainText(value);
  }
}

function formatError(error: Error & { status?: unknown; code?: unknown }, depth: number): string {
  const { status, code, cause } = error;
  const facts = [
    ...(status === undefined ? [] : [`status ${status}`]),
    ...(code === undefined ? [] : [`code ${code}`]),
  ];
  const details = [
    ...(facts.length > 0 ? [facts.join(", ")] : []),
    ...(cause === undefined
      ? []
      : [`cause: ${depth < MAX_CAUSE_DEPTH ? format(cause, depth + 1) : "…"}`]),
  ];
  const head = `${error.name}: ${error.message}`;
  return details.length > 0 ? `${head} (${details.join("; ")})` : head;
}

function plainText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return "[unprintable]";
  }
}
