import { memo, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { CodeIsGrowing } from "../code/code-text.tsx";
import { type MarkdownBlock, type MarkdownDocument, readMarkdown } from "./document.ts";
import { elementsOf } from "./elements.tsx";
import { useEndFirst } from "./use-end-first.ts";

interface MarkdownProps {
  children: string;
  /** Its last words are still being written. */
  isGrowing?: boolean;
  /** The reader comes from below. */
  isEndFirst?: boolean;
  className?: string;
}

/** Text that an agent wrote. While it grows, only the blocks at its end are drawn again. */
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
      {blocks.slice(start).map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a growing text only adds blocks at its end
        <Block key={start + index} block={block} isGrowing={isGrowing && block === blocks.at(-1)} />
      ))}
    </div>
  );
});

const Block = memo(({ block, isGrowing }: { block: MarkdownBlock; isGrowing: boolean }) => (
  <CodeIsGrowing value={isGrowing}>{elementsOf(block.tokens)}</CodeIsGrowing>
));

function createReader() {
  let last: MarkdownDocument | undefined;
  return (text: string, isGrowing: boolean) => {
    last = readMarkdown(text, last, isGrowing);
    return last;
  };
}
