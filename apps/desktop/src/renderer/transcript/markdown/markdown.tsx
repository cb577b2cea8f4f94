import { memo, type Ref, useMemo, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { type BoxProps, type BunchedProps, Bunches } from "../bunches.tsx";
import { CodeIsGrowing } from "../code/code-text.tsx";
import { KeptSelection } from "../kept-selection.ts";
import { useSteps } from "../use-steps.ts";
import type { BlockPart, MarkdownBlock } from "./blocks.ts";
import { type MarkdownDocument, readMarkdown } from "./document.ts";
import { codeBlock, elementsOf, LinesFlowOn } from "./elements.tsx";
import { useEndFirst } from "./use-end-first.ts";

interface MarkdownProps {
  ref?: Ref<HTMLDivElement>;
  children: string;
  /** Its last words are still being written. */
  isGrowing?: boolean;
  /** The reader comes from below. */
  isEndFirst?: boolean;
  /** It is a file's: its lines are no lines of their own. */
  isFile?: boolean;
  className?: string;
}

/** Text that an agent wrote. While it grows, only its end is drawn again. */
export const Markdown = memo(function Markdown({
  ref,
  children: text,
  isGrowing = false,
  isEndFirst = false,
  isFile = false,
  className,
}: MarkdownProps) {
  const [read] = useState(createReader);
  const { blocks } = useMemo(() => read(text, isGrowing), [read, text, isGrowing]);
  const start = useEndFirst(blocks, isEndFirst);
  const [Box] = useState(() => {
    if (!isEndFirst) return Blocks;
    return isGrowing ? NewBlocksInSight : BlocksInSight;
  });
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
        <LinesFlowOn value={isFile}>
          <Bunches items={blocks} from={start} isGrowing={isGrowing} View={Block} Box={Box} />
        </LinesFlowOn>
      </KeptSelection>
    </div>
  );
});

/** What is isolated is painted by itself, and left alone while the text grows below it. */
const Blocks = ({ children }: BoxProps) => <div className="isolate">{children}</div>;
const Rows = ({ children }: BoxProps) => <tbody className="isolate">{children}</tbody>;
const Items = ({ from, children }: BoxProps) =>
  from === 0 ? (
    children
  ) : (
    <div role="none" className="isolate">
      {children}
    </div>
  );

/**
 * What lies out of sight isn't painted at all: it would cost each new word that glides in below it. Whether
 * a box may be hidden, and how high it counts until it is seen, is settled as it is made: a later change
 * would cost a reader in it the place.
 */
const IN_SIGHT = "isolate flow-root [overflow-clip-margin:1.5rem]";
/** Each begins with a line. */
const NewBlocksInSight = ({ children }: BoxProps) => (
  <div className={`${IN_SIGHT} [contain-intrinsic-height:auto_1lh] [content-visibility:auto]`}>
    {children}
  </div>
);
/** The browser shows them a frame or two late, and a chat opens at its end. */
const BlocksInSight = ({ children }: BoxProps) => (
  <div
    className={`${IN_SIGHT} nth-last-[n+3]:[contain-intrinsic-height:auto_130rem] nth-last-[n+3]:[content-visibility:auto]`}
  >
    {children}
  </div>
);

/** In rows: laid out as one, a longer table would hold the page up. */
const PIECE_OF_TABLE = 240;
const PIECE_LOOK =
  "[contain-intrinsic-height:auto_480rem] [content-visibility:auto] [&>div]:my-0 [&_table]:w-full [&_table]:table-fixed";

/** A long table in pieces of equal columns, of which only those in sight are laid out. */
function LongTable({ item: { tokens, parts }, isGrowing }: BunchedProps<MarkdownBlock>) {
  const count = Math.ceil(parts.length / PIECE_OF_TABLE);
  const shown = useSteps(count, 1);
  const [head, body] = [0, tokens.findIndex(({ type }) => type === "thead_close") + 1];
  return Array.from({ length: count }, (_, piece) => piece)
    .slice(isGrowing ? 0 : -shown)
    .map((piece) => (
      <div key={piece} className={PIECE_LOOK}>
        {elementsOf(
          piece === 0 ? tokens : [...tokens.slice(head, 1), ...tokens.slice(body)],
          <Bunches
            items={parts.slice(piece * PIECE_OF_TABLE, (piece + 1) * PIECE_OF_TABLE)}
            isGrowing={isGrowing && piece === count - 1}
            View={Part}
            Box={Rows}
          />,
        )}
      </div>
    ));
}

const Block = memo(function Block({ item, isGrowing }: BunchedProps<MarkdownBlock>) {
  const { tokens, parts } = item;
  const [first] = tokens;
  if (first?.tag === "table" && parts.length > 2 * PIECE_OF_TABLE) {
    return <LongTable item={item} isGrowing={isGrowing} />;
  }
  return (
    <CodeIsGrowing value={isGrowing}>
      {first?.type === "fence"
        ? codeBlock(first, parts.map(({ code }) => code).join(""))
        : elementsOf(
            tokens,
            <Bunches
              items={parts}
              isGrowing={isGrowing}
              View={Part}
              Box={first?.tag === "table" ? Rows : Items}
            />,
          )}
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
