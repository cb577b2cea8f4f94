import { expect, test } from "vitest";
import { holdsText } from "./search-text.ts";

test.each([
  ["Résumé for Müller", "resume for mu", true],
  ["Hauptstraße 3", "strasse", true],
  ["Οδός Ερμού", "οδοσ", true],
  ["What’s in “Notes”", `what's in "n`, true],
  ["Notes", "note s", false],
])("%j holds %j: %s", (text, wanted, isThere) => {
  expect(holdsText(text, wanted)).toBe(isThere);
});
