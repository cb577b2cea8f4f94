import { plainDigits } from "./typed.ts";

/** What was typed with commas between: trimmed, without empty pieces, and each piece once. */
export function commaList(text: string): string[] {
  const pieces = plainDigits(text)
    .split(",")
    .map((piece) => piece.trim());
  return [...new Set(pieces)].filter(Boolean);
}
