import { TEST_LABEL_ARG } from "./app.ts";

const MAX_LABEL_LENGTH = 40;

/** The text that marks a window as belonging to a test, or null. */
export function parseTestLabel(text: string | undefined): string | null {
  const label = (text ?? "")
    .replace(/[\p{Cc}\p{Cf}]/gu, " ")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, MAX_LABEL_LENGTH);
  return label || null;
}

export const withTestLabel = (title: string, label: string | null): string =>
  label ? `${title} (TEST: ${label})` : title;

export const testLabelArgs = (label: string | null): string[] =>
  label ? [`${TEST_LABEL_ARG}${label}`] : [];

export function testLabelFromArgv(argv: readonly string[]): string | null {
  const argument = argv.find((each) => each.startsWith(TEST_LABEL_ARG));
  return parseTestLabel(argument?.slice(TEST_LABEL_ARG.length));
}
