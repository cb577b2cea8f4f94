/** Most lines begin with their number. */
export const isNumberedSource = (text: string): boolean => mostLines(text, /^\s*\d+[\t|]/);

/** Most lines begin as a file's name does. */
export const isDirectoryListing = (text: string): boolean => mostLines(text, /^\s*[.@\w]/);

function mostLines(text: string, look: RegExp): boolean {
  const lines = text.split("\n").filter((line) => line.trim() !== "");
  return lines.length >= 2 && lines.filter((line) => look.test(line)).length > lines.length / 2;
}
