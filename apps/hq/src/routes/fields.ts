import { invalid } from "../failure.ts";

export type Body = Readonly<Record<string, unknown>>;

/** Reads what a request must hold; a refusal names the field. */
export function text(body: Body, name: string): string {
  const value = body[name];
  if (typeof value === "string" && value.trim() !== "") return value;
  throw invalid(`The ${name} is missing.`);
}

export function texts(body: Body, name: string): string[] {
  const value = body[name];
  if (isTexts(value)) return value;
  throw invalid(`"${name}" must be a list of texts.`);
}

export const isTexts = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((one) => typeof one === "string");

export function oneOf<T extends string>(body: Body, name: string, allowed: readonly T[]): T {
  const found = allowed.find((one) => one === body[name]);
  if (found !== undefined) return found;
  throw invalid(`"${name}" must be one of: ${allowed.join(", ")}.`);
}

const LONGEST_PAGE = 200;

/** How many rows a page of a list is to have. */
export function limitOf(query: URLSearchParams, fallback: number): number {
  const value = Number(query.get("limit") ?? fallback);
  return Number.isInteger(value) && value >= 1 ? Math.min(value, LONGEST_PAGE) : fallback;
}

/** Addresses fold "." and "..": what had such a name could never be reached again. */
export function addressableName(name: string): string {
  if (!["", ".", ".."].includes(name)) return name;
  throw invalid(`"${name}" can't be used as a name.`);
}
