import type { MarkdownIt, Token } from "markdown-it";

const BOX = /^\[([ xX])\] /;

/** Marks the items "[ ] open" and "[x] done" with whether they are done. */
export function taskLists(parser: MarkdownIt): void {
  parser.core.ruler.push("task_lists", ({ tokens }) => {
    tokens.forEach((token, index) => {
      if (token.type !== "list_item_open") return;
      const text = tokens[index + 2]?.children?.[0];
      const box = text?.type === "text" && BOX.exec(text.content);
      if (!text || !box) return;
      text.content = text.content.slice(box[0].length);
      token.meta = { isDone: box[1] !== " " };
    });
  });
}

/** Whether the item's task is done, or null for an ordinary item. */
export const taskOf = ({ meta }: Token): boolean | null =>
  typeof meta?.isDone === "boolean" ? meta.isDone : null;
