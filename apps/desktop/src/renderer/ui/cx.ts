/** Joins class names; a condition that fails leaves no trace. */
export function cx(...names: (string | false | null | undefined)[]): string {
  return names.filter(Boolean).join(" ");
}
