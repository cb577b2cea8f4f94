import { memo, type Ref, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { type BoxProps, type BunchedProps, Bunches } from "../bunches.tsx";
import { KeptSelection } from "../kept-selection.ts";
import { type MarkdownBlock, type MarkdownDocument, readMarkdown } from "./document.ts";
import { Definitions, elementsOf, MarkdownPlace } from "./elements.tsx";
import { type ReadOut, useReadOut } from "./read-out.ts";

interface MarkdownProps {
  ref?: Ref<HTMLDivElement>;
  children: string;
  /** Its last words are still being written. */
  isGrowing?: boolean;
  place?: "reply" | "file";
  readOut?: ReadOut | undefined;
  className?: string;
}

/** Text that an agent wrote. While it grows, only its end is drawn again. */
export const Markdown = memo(function Markdown({
  ref,
  children: text,
  isGrowing = false,
  place,
  readOut,
  className,
}: MarkdownProps) {
  const [read] = useState(createReader);
  const document = useMemo(() => read(text, isGrowing), [read, text, isGrowing]);
  const { blocks, definitions } = document;
  useReadOut(document, isGrowing, readOut);
  const Box = place === "reply" ? BlocksOfReply : Blocks;
  return (
    <div
      ref={ref}
      data-selectable
      className={cx(
        "wrap-anywhere min-w-0 text-body",
        // Without an attribute or a tag, the browser would ask it of everything, and style the whole
        // page anew for each tooltip, menu or dialog that opens or closes behind it.
        "[&>:first-child>:is([dir],hr):first-child]:mt-0",
        // The gaps lie above the blocks. If the last block got one below it as the next one comes, a reader
        // in it would lose the place.
        "[&>*>:is([dir],hr)]:mb-0 [&>*>hr+[dir]]:mt-5",
        className,
      )}
    >
      <KeptSelection>
        <MarkdownPlace value={place}>
          <Definitions value={definitions}>
            <Bunches items={blocks} View={Block} Box={Box} />
          </Definitions>
        </MarkdownPlace>
      </KeptSelection>
    </div>
  );
});

/** What is isolated is painted by itself, and left alone while the text grows below it. */
const Blocks = ({ children }: BoxProps) => <div className="isolate">{children}</div>;

/**
 * Of a long reply, what is out of sight isn't painted at all: it would cost each new word that glides in below
 * it. The browser shows it again a frame or two late, and a chat opens at its end.
 */
const BlocksOfReply = ({ children }: BoxProps) => (
  <div className="isolate flow-root [overflow-clip-margin:60rem] [contain-intrinsic-height:auto_130rem] nth-last-[n+3]:[content-visibility:auto]">
    {children}
  </div>
);

const Block = memo(({ item }: BunchedProps<MarkdownBlock>) => elementsOf(item.tokens));

function createReader() {
  let last: MarkdownDocument | undefined;
  return (text: string, isGrowing: boolean) => {
    last = readMarkdown(text, last, isGrowing);
    return last;
  };
}
