import { memo, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { type BunchedProps, Bunches } from "../bunches.tsx";
import { CodeIsGrowing } from "../code/code-text.tsx";
import type { BlockPart, MarkdownBlock } from "./blocks.ts";
import { type MarkdownDocument, readMarkdown } from "./document.ts";
import { codeBlock, elementsOf } from "./elements.tsx";
import { useEndFirst } from "./use-end-first.ts";

interface MarkdownProps {
  children: string;
  /** Its last words are still being written. */
  isGrowing?: boolean;
  /** The reader comes from below. */
  isEndFirst?: boolean;
  className?: string;
}

/** Text that an agent wrote. While it grows, only its end is drawn again. */
export const Markdown = memo(function Markdown({
  children: text,
  isGrowing = false,
  isEndFirst = false,
  className,
}: MarkdownProps) {
  const [read] = useState(createReader);
  const { blocks } = useMemo(() => read(text, isGrowing), [read, text, isGrowing]);
  const start = useEndFirst(blocks, isEndFirst);
  return (
    <div
      data-selectable
      className={cx(
        "wrap-anywhere min-w-0 text-body [&>:first-child]:mt-0 [&>:last-child]:mb-0",
        className,
      )}
    >
      <Bunches items={blocks} from={start} isGrowing={isGrowing} View={Block} />
    </div>
  );
});

const Block = memo(function Block({ item, isGrowing }: BunchedProps<MarkdownBlock>) {
  const { tokens, parts } = item;
  const [first] = tokens;
  return (
    <CodeIsGrowing value={isGrowing}>
      {first?.type === "fence"
        ? codeBlock(first, parts.map(({ code }) => code).join(""))
        : elementsOf(tokens, <Bunches items={parts} isGrowing={isGrowing} View={Part} />)}
    </CodeIsGrowing>
  );
});

const Part = memo(function Part({ item, isGrowing }: BunchedProps<BlockPart>) {
  return <CodeIsGrowing value={isGrowing}>{elementsOf(item.tokens)}</CodeIsGrowing>;
});

function createReader() {
  let last: MarkdownDocument | undefined;
  return (text: string, isGrowing: boolean) => {
    last = readMarkdown(text, last, isGrowing);
    return last;
  };
}
