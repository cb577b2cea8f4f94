import type { MarkdownIt } from "markdown-it";

const IS_CJK =
  /[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}\p{sc=Bopomofo}\u3000-\u303F\uFF01-\uFFEE]/u;

/**
 * Chinese, Japanese and Korean have no spaces around a phrase in bold, by which the parser tells its
 * first asterisks from its last ones where they stand beside a full stop or a bracket.
 */
export function cjkEmphasis({ inline }: MarkdownIt): void {
  inline.State = class extends inline.State {
    override scanDelims(start: number, canSplitWord: boolean) {
      const found = super.scanDelims(start, canSplitWord);
      const end = start + found.length;
      const [before = " "] = this.src.slice(Math.max(0, start - 2), start).match(/.$/su) ?? [];
      const [after = " "] = this.src.slice(end, end + 2).match(/^./su) ?? [];
      if (!canSplitWord || !IS_CJK.test(before + after)) return found;
      return { ...found, can_open: /\S/.test(after), can_close: /\S/.test(before) };
    }
  };
}
