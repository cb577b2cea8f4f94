import { parseJson } from "./records.ts";

/** An HQ refuses what is nested more deeply. */
export const MOST_LEVELS = 32;

/** No script puts so many marks on a letter, and the time to draw them grows with their square. */
const TOWER_OF_MARKS = /(\p{M}{30})\p{M}+/gu;

/**
 * The same for what an HQ sends, which agents and connectors have written. What is nested too
 * deeply is kept as text: it could be read, but neither handed to a page nor written again.
 */
export const parseHqJson = (text: string): unknown =>
  withTextBelow(parseJson(text.replace(TOWER_OF_MARKS, "$1")), MOST_LEVELS);

export const isShallow = (value: unknown, levels: number): boolean =>
  typeof value !== "object" ||
  value === null ||
  (levels > 0 && Object.values(value).every((inner) => isShallow(inner, levels - 1)));

function withTextBelow(value: unknown, levels: number): unknown {
  if (isShallow(value, levels)) return value;
  if (levels === 0) return textOf(value);
  const inner = (one: unknown) => withTextBelow(one, levels - 1);
  if (Array.isArray(value)) return value.map(inner);
  return Object.fromEntries(Object.entries(value as object).map(([key, one]) => [key, inner(one)]));
}

function textOf(value: unknown): string {
  try {
    return JSON.stringify(value);
  } catch {
    return "…";
  }
}
