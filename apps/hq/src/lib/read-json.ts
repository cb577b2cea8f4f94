import { parseJson } from "@orvanta/desktop/shared/json.ts";

const MOST_LEVELS = 32;

/** What a client sent, or undefined. Something deeper could be read, but never written again. */
export function readJson(text: string): unknown {
  const value = parseJson(text);
  return isShallow(value, MOST_LEVELS) ? value : undefined;
}

const isShallow = (value: unknown, levels: number): boolean =>
  typeof value !== "object" ||
  value === null ||
  (levels > 0 && Object.values(value).every((inner) => isShallow(inner, levels - 1)));
