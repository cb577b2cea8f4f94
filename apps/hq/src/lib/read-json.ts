import { isShallow, MOST_LEVELS } from "@orvanta/desktop/shared/json.ts";
import { parseJson } from "@orvanta/desktop/shared/records.ts";

/** What a client sent, or undefined: a deeper value could be read, but never written again. */
export function readJson(text: string): unknown {
  const value = parseJson(text);
  return isShallow(value, MOST_LEVELS) ? value : undefined;
}
