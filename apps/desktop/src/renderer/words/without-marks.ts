/** Of headings, strong words and code, whose language is a mark too. */
const MARKDOWN_MARKS =
  /(?<![^\n])#{1,6} |(?<!\w)\*\*(?=\S)|(?<=\S)\*\*(?!\d)|```[\w+#-]*(?!\S)|`+/g;

/** Also one whose address is still being written. */
const LINK = /!?\[([^[\]\n]*)\]\((?:[^()\n]|\([^()\n]*\))*(?:\)|$)/g;

/** What an agent wrote, for a line that shows no Markdown. */
export const withoutMarks = (text: string): string =>
  text.replace(LINK, "$1").replace(MARKDOWN_MARKS, "");
