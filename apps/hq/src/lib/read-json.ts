import { isShallow, MOST_LEVELS, parseJson } from "@orvanta/desktop/shared/json.ts";

/** What a client sent, or undefined: a deeper value could be read, but never written again. */
export function readJson(text: string): unknown {
  const value = parseJson(text);
  return isShallow(value, MOST_LEVELS) ? value : undefined;
}
