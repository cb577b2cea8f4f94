import { stripResultChrome } from "../../chat-state/tool-result.ts";

/** What a tool gave, without the markup that the HQ adds for the model. */
export interface ToolText {
  readonly path: string | undefined;
  readonly type: string | undefined;
  readonly content: string;
}

export const readToolText = (text: string): ToolText => ({
  path: /<path>([\s\S]*?)<\/path>/.exec(text)?.[1],
  type: /<type>([\s\S]*?)<\/type>/.exec(text)?.[1],
  content: stripResultChrome(text),
});

/** Most lines begin with their number. */
export const isNumberedSource = (text: string): boolean => mostLines(text, /^\s*\d+[\t|]/);

/** Most lines begin as a file's name does. */
export const isDirectoryListing = (text: string): boolean => mostLines(text, /^\s*[.@\w]/);

function mostLines(text: string, look: RegExp): boolean {
  const lines = text.split("\n").filter((line) => line.trim() !== "");
  return lines.length >= 2 && lines.filter((line) => look.test(line)).length > lines.length / 2;
}
