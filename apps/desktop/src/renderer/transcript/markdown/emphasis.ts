import type { MarkdownIt } from "markdown-it";

/** The letters and marks of Chinese, Japanese, Korean, Thai, Lao, Khmer and Burmese. */
const IS_UNSPACED =
  /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}\u3000-\u303F\uFF01-\uFFEE]/u;

/** "a*b", "x**2" and "src/**, lib/**". Within a word only two of them begin what is bold. */
const NO_START = /^(?:[\p{L}\p{N}_)\]]\*(?:[^*]|\*[*\d])|[./]\*+["'”’.]?[\s,;:!?)\]])/u;

/**
 * Tells the asterisks and underscores around a phrase from those that are meant as they stand. Some
 * languages have no spaces there, by which the parser knows the first ones from the last.
 */
export function emphasis({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord);
      const end = start + found.length;
      const [before = " "] = this.src.slice(Math.max(0, start - 2), start).match(/.$/su) ?? [];
      const [after = " "] = this.src.slice(end, end + 2).match(/^./su) ?? [];
      if (canSplitWord && IS_UNSPACED.test(before + after))
        return { ...found, can_open: /\S/.test(after), can_close: /\S/.test(before) };
      return NO_START.test(before + this.src.slice(start, end + 2))
        ? { ...found, can_open: false }
        : found;
    }
  };
}
