/** Most texts are; they need no look at the classes of characters, which would take 10 ms of a start. */
const PLAIN = /^[\t\n -~]*$/;

let patterns: ReturnType<typeof makePatterns> | undefined;

function makePatterns() {
  // The browser reads the patterns in a script as it loads, and this one alone would take it 20 ms.
  const emoji = "\\p{RGI_Emoji}";
  // What holds emoji together, and what scripts need that join their letters, have several forms of one,
  // know no spaces or run leftwards.
  const needed = [
    /[\u{FE0E}\u{FE0F}](?<=\p{Extended_Pictographic}.)/v,
    /\u{200D}(?<=[\p{Extended_Pictographic}\p{Emoji_Modifier}]\u{FE0F}?.)(?=\p{Extended_Pictographic})/v,
    /[\u{200B}-\u{200D}](?<=[\p{sc=Thai}\p{sc=Laoo}\p{sc=Tibt}\p{sc=Arab}\p{sc=Syrc}\p{sc=Deva}\p{sc=Beng}\p{sc=Guru}\p{sc=Gujr}\p{sc=Orya}\p{sc=Taml}\p{sc=Telu}\p{sc=Knda}\p{sc=Mlym}\p{sc=Sinh}\p{sc=Khmr}\p{sc=Mymr}].)/v,
    /[\u{FE00}-\u{FE02}\u{E0100}-\u{E01EF}](?<=\p{Ideographic}.)/v,
    /[\u{200E}\u{200F}\u{61C}](?<=[\p{sc=Arab}\p{sc=Syrc}\p{sc=Hebr}\p{sc=Thaa}]\p{P}*.)/v,
  ];

  // All that is drawn as nothing or as a blank, and the marks that turn the order around.
  const hidden =
    /(?:(?!\r\n)[[\p{Cc}\p{Default_Ignorable_Code_Point}\u{2028}\u{2029}\u{2800}\u{FFF9}-\u{FFFB}]--[\t\n\u{17B4}\u{17B5}]])+/v;

  const neededOrHidden = `(${[emoji, ...needed.map(({ source }) => source)].join("|")})|${hidden.source}`;
  return { hidden, neededOrHidden: new RegExp(neededOrHidden, "gv") };
}

/**
 * The text as it really is: what can't be seen in it is named, and stands in the order in which it
 * is stored. For whatever the user agrees to, since a yes covers only what could be read.
 */
export const visibleText = (text: string): string =>
  (PLAIN.test(text) ? text : withHiddenNamed(text)).replace(/\s{6,}/g, namedIfLong);

/** More blanks than these would move what follows them out of sight. */
const MOST_BLANK_LINES = 5;
const MOST_BLANKS = 200;

function namedIfLong(blanks: string): string {
  const lines = blanks.split("\n").length - 2;
  if (lines > MOST_BLANK_LINES) return `\n[${lines} blank lines]\n`;
  return blanks.length > MOST_BLANKS ? `[${blanks.length} blanks]` : blanks;
}

function withHiddenNamed(text: string): string {
  patterns ??= makePatterns();
  const { hidden, neededOrHidden } = patterns;
  const show = (line: string) =>
    line.replace(neededOrHidden, (found, needed?: string) => needed ?? mark([...found]));
  // To look for what is needed takes a hundred times as long, and code is looked at while it grows.
  return text.replace(/[^\n]+\n?/g, (line) => (hidden.test(line) ? show(line) : line));
}

/** Parts such a text: every second piece is a mark. */
export const HIDDEN_MARK = /(\[(?:(?:\d+ )?hidden characters?|\d+ blank(?:s| lines))\])/;

const mark = ({ length }: readonly string[]) =>
  length === 1 ? "[hidden character]" : `[${length} hidden characters]`;
