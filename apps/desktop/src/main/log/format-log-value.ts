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
  const { name, message, status, code, cause } = error;
  const facts = Object.entries({ status, code })
    .filter(([, value]) => value !== undefined)
    .map(([fact, value]) => `${fact} ${value}`)
    .join(", ");
  const origin = () => (depth < MAX_CAUSE_DEPTH ? format(cause, depth + 1) : "…");
  const details = [facts, cause !== undefined && `cause: ${origin()}`].filter(Boolean).join("; ");
  return `${name}: ${message}${details && ` (${details})`}`;
}

function plainText(value: unknown): string {
  try {
    return String(value);
  } catch {
    return "[unprintable]";
  }
}
