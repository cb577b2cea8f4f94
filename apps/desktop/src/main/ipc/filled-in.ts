/** Refuses an argument that a page may have left empty. */
export function filledIn(what: string, value: string): string {
  if (typeof value === "string" && value.trim() !== "") return value;
  throw new Error(`${what} must be a non-empty string`);
}
