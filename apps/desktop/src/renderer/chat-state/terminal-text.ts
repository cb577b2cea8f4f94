const ESC = "\u001b";
const STYLES = new RegExp(`${ESC}\\[[\\d;:]*m`, "g");
const MOVES = new RegExp(`[\\r\\b${ESC}]`);
/** A command to the terminal with its numbers, another sequence, a single sign, or plain text. */
const PIECES = new RegExp(
  `${ESC}\\[([\\d;:?<=>]*)[ -/]*([@-~])|${ESC}\\][^\\u0007${ESC}]*(?:\\u0007|${ESC}\\\\)?|${ESC}[ -/]*[0-~]?|[\\r\\n\\b]|[^\\r\\n\\b${ESC}]+`,
  "g",
);
/** No real screen is wider or higher, and no command moves beyond its edge: only what is written does. */
const SCREEN_EDGE = 1000;

/** What a terminal shows in the end of what a program wrote to it, without the colours. */
export function terminalText(output: string): string {
  const text = output.replace(STYLES, "").replaceAll("\r\n", "\n");
  if (!MOVES.test(text)) return text;

  const lines = [""];
  let row = 0;
  let column = 0;
  const write = (words: string) => {
    const line = (lines[row] ?? "").padEnd(column);
    lines[row] = line.slice(0, column) + words + line.slice(column + words.length);
    column += words.length;
  };
  const moveTo = (toRow: number, toColumn: number) => {
    row = Math.max(0, toRow);
    column = Math.max(0, toColumn);
    while (lines.length <= row) lines.push("");
  };
  /** Clears the line from one column up to another. */
  const clear = (from: number, to = Number.POSITIVE_INFINITY) => {
    const line = lines[row] ?? "";
    lines[row] = line.slice(0, from).padEnd(Math.min(to, line.length)) + line.slice(to);
  };
  const run = (command: string, numbers: string) => {
    const [first = 0, second = 0] = numbers
      .split(";")
      .map((number) => Math.min(Number.parseInt(number, 10) || 0, SCREEN_EDGE));
    const step = first || 1;
    const below = Math.min(row + step, Math.max(lines.length - 1, SCREEN_EDGE));
    if (command === "A") moveTo(row - step, column);
    else if (command === "B") moveTo(below, column);
    else if (command === "C") moveTo(row, Math.min(column + step, Math.max(column, SCREEN_EDGE)));
    else if (command === "D") moveTo(row, column - step);
    else if (command === "E") moveTo(below, 0);
    else if (command === "F") moveTo(row - step, 0);
    else if (command === "G") moveTo(row, step - 1);
    else if (command === "H") moveTo(step - 1, (second || 1) - 1);
    else if (command === "K") clear(first === 0 ? column : 0, first === 1 ? column : undefined);
    else if (command === "J" && first === 0) {
      clear(column);
      lines.length = row + 1;
    } else if (command === "J" && first > 1) lines.fill("");
  };

  for (const [piece, numbers = "", command] of text.matchAll(PIECES)) {
    if (command) run(command, numbers);
    else if (piece === "\n") moveTo(row + 1, 0);
    else if (piece === "\r") column = 0;
    else if (piece === "\b") moveTo(row, column - 1);
    else if (!piece.startsWith(ESC)) write(piece);
  }
  return lines.map((line) => line.trimEnd()).join("\n");
}
