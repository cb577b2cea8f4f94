import type { MarkdownIt } from "markdown-it";

/** The letters and marks of Chinese, Japanese, Korean, Thai, Lao, Khmer and Burmese. */
const IS_UNSPACED =
  /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}\p{sc=Hang}\p{sc=Thai}\p{sc=Laoo}\p{sc=Khmr}\p{sc=Mymr}\u3000-\u303F\uFF01-\uFFEE]/u;

/**
 * Some languages have no spaces around a phrase in bold, by which the parser tells its first asterisks
 * from its last ones where they stand beside a full stop or a bracket.
 */
export function unspacedEmphasis({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord);
      const end = start + found.length;
      const [before = " "] = this.src.slice(Math.max(0, start - 2), start).match(/.$/su) ?? [];
      const [after = " "] = this.src.slice(end, end + 2).match(/^./su) ?? [];
      // "5*3*2" is a product.
      if (/\d/.test(before) && /\d/.test(after))
        return { ...found, can_open: false, can_close: false };
      if (!canSplitWord || !IS_UNSPACED.test(before + after)) return found;
      return { ...found, can_open: /\S/.test(after), can_close: /\S/.test(before) };
    }
  };
}
