import { memo, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { type MarkdownBlock, type MarkdownDocument, readMarkdown } from "./document.ts";
import { elementsOf } from "./elements.tsx";

/** Text that an agent wrote. It may grow: only the blocks at its end are drawn again then. */
export const Markdown = memo(function Markdown({
  children: text,
  className,
}: {
  children: string;
  className?: string;
}) {
  const [read] = useState(createReader);
  const { blocks } = useMemo(() => read(text), [read, text]);
  return (
    <div
      data-selectable
      className={cx(
        "wrap-anywhere min-w-0 text-body [&>:first-child]:mt-0 [&>:last-child]:mb-0",
        className,
      )}
    >
      {blocks.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a growing text only adds blocks at its end
        <Block key={index} block={block} />
      ))}
    </div>
  );
});

const Block = memo(({ block }: { block: MarkdownBlock }) => elementsOf(block.tokens));

function createReader(): (text: string) => MarkdownDocument {
  let last: MarkdownDocument | undefined;
  return (text) => {
    last = readMarkdown(text, last);
    return last;
  };
}
