import { isDeepStrictEqual } from "node:util";
import { isRecord } from "../../shared/records.ts";
import { withoutSecrets } from "../lib/without-secrets.ts";
import { formatLogArg } from "../log/format-log-value.ts";

/** By channel, with what the failed call was about, such as an agent's id. */
const last = new Map<string, { readonly line: string; readonly subject: unknown }>();

/**
 * Writes down what a page isn't told. What the page sent may be a key or a private text, and an HQ
 * may repeat it in its refusal, so that is left out. A poll that goes on failing costs one line.
 */
export function logFailure(channel: string, args: readonly unknown[], error: unknown): void {
  const line = withoutSecrets(formatLogArg(error), textsIn(args));
  if (last.get(channel)?.line === line) return;
  last.set(channel, { line, subject: args[0] });
  console.warn(`[page] ${channel} failed: ${line}`);
}

/** What works again is worth a line when it fails anew. */
export function noteSuccess(channel: string, [subject]: readonly unknown[]): void {
  if (isDeepStrictEqual(last.get(channel)?.subject, subject)) last.delete(channel);
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  if (Array.isArray(value)) return value.flatMap(textsIn);
  return isRecord(value) ? Object.values(value).flatMap(textsIn) : [];
}
