import { Square, SquareCheck } from "lucide-react";
import type { Env, Token } from "markdown-it";
import {
  createContext,
  createElement,
  Fragment,
  type MouseEvent,
  memo,
  type ReactNode,
  use,
} from "react";
import { visibleText } from "../../../shared/visible-text.ts";
import { openWebAddress } from "../../lib/web-address.ts";
import { cx } from "../../ui/cx.ts";
import { type BoxProps, type BunchedProps, Bunches } from "../bunches.tsx";
import { LongText, PIECE_LENGTH } from "../long-text.tsx";
import { CodeBlock } from "./code-block.tsx";
import { readCell } from "./document.ts";
import { DownloadableImage } from "./downloadable-image.tsx";
import { cellsOf, columnsOf, widthsOf } from "./tables.ts";
import { taskOf } from "./task-lists.ts";

/**
 * Where a text stands. In a reply the reader comes from below, and wide tables have room. The lines of a
 * file were broken to a width: they flow on.
 */
export const MarkdownPlace = createContext<"reply" | "file" | undefined>(undefined);

/** Those of the text. */
export const Definitions = createContext<Env | undefined>(undefined);

/** Of phrases in phrases: the browser itself would break at some thousands. */
const MOST_LEVELS = 50;

/** The page's elements for a flat list of tokens. HTML in the text has none: it stays text. */
export function elementsOf(tokens: readonly Token[]): ReactNode {
  const open: { opener: Token; siblings: ReactNode[] }[] = [];
  let children: ReactNode[] = [];
  for (const token of tokens) {
    if (token.nesting === 1) {
      open.push({ opener: token, siblings: children });
      children = [];
    } else if (token.nesting === 0) {
      children.push(leaf(token));
    } else {
      const parent = open.pop();
      if (!parent) continue;
      if (open.length > MOST_LEVELS) parent.siblings.push(...children);
      else parent.siblings.push(branch(parent.opener, children));
      children = parent.siblings;
    }
  }
  return createElement(Fragment, null, ...children);
}

/** An address or a path that didn't break would take the room of all the other columns. */
const WORDS_IN_CELLS =
  "[&_:is(a,code)]:inline-block [&_:is(a,code)]:max-w-60 [&_:is(a,code)]:wrap-break-word [&_:is(a,code)]:[baseline-source:first]";

/** Between the first of two columns and its description, a command would be broken at each hyphen. */
const COMMANDS = "[&_code]:w-max";

const looks: Readonly<Record<string, string>> = {
  h1: "mt-6 mb-3 font-semibold text-heading",
  h2: "mt-6 mb-2 font-semibold text-title",
  h3: "mt-5 mb-2 font-semibold text-body",
  h4: "mt-4 mb-1.5 font-semibold text-ui",
  h5: "mt-4 mb-1.5 font-medium text-ink-muted text-ui",
  h6: "mt-4 mb-1.5 font-medium text-ink-muted text-small",
  p: "my-2.5",
  ul: "my-2.5 list-disc ps-5 marker:text-ink-faint",
  "+": "my-2.5 list-['+_'] ps-5 marker:text-ink-faint",
  ol: "my-2.5 list-decimal ps-6 marker:text-ink-faint",
  li: "my-1 ps-0.5 [&>ol]:my-1 [&>p]:my-1.5 [&>ul]:my-1",
  blockquote: "my-3 border-line-strong border-s-2 ps-3.5 text-ink-muted",
  // Borders that really collapse are worked out for the whole table with each new cell.
  table: `${WORDS_IN_CELLS} wrap-normal border-separate border-spacing-0 border-line border-s border-t text-ui w-max`,
  th: "border-line border-e border-b bg-raised px-3 py-1.5 font-semibold",
  td: "border-line border-e border-b px-3 py-1.5 align-top",
  strong: "font-semibold",
  em: "italic",
  s: "text-ink-muted line-through",
  hr: "my-5 border-line",
  code: "box-decoration-clone rounded-small bg-overlay px-1.5 py-0.5 font-mono text-[0.9em] rtl:[direction:ltr] rtl:[unicode-bidi:isolate]",
};

function branch(token: Token, children: readonly ReactNode[]): ReactNode {
  const { tag } = token;
  // Only on the outermost: a list would not look at the words of items that have their own.
  const dir = token.level === 0 && token.block ? "auto" : undefined;
  switch (token.type) {
    case "paragraph_open":
      return token.hidden
        ? createElement(Fragment, null, ...children)
        : createElement(tag, { dir, className: looks.p }, ...children);
    case "link_open":
      return link(token, children);
    case "ordered_list_open":
    case "bullet_list_open": {
      const start = attribute(token, "start") || undefined;
      const className = looks[token.markup] ?? looks[tag];
      return createElement(tag, { dir, className, start }, ...children);
    }
    case "list_item_open":
      return listItem(token, children);
    case "footnote_reference_open":
      return (
        <div dir={dir} className="my-2.5 text-ink-muted text-ui [&>p:first-of-type]:inline">
          {createElement(Fragment, null, noteMark(token), " ", ...children)}
        </div>
      );
    default:
      return createElement(tag, { dir, className: looks[tag] }, ...children);
  }
}

function leaf(token: Token): ReactNode {
  switch (token.type) {
    case "inline":
      return elementsOf(token.children ?? []);
    case "softbreak":
      return <SoftBreak />;
    case "hardbreak":
      return <br />;
    case "table":
      return <Table token={token} />;
    case "hr":
      return <hr className={looks.hr} />;
    case "code_inline":
      return (
        <code className={cx(looks.code, token.content.includes("\n") && "inline-block")}>
          {visibleText(token.content)}
        </code>
      );
    case "fence":
    case "code_block":
      return <CodeBlock code={token.content.replace(/\n$/, "")} info={token.info.trim()} />;
    case "image":
      return <DownloadableImage src={attribute(token, "src")} alt={token.content} />;
    case "footnote_ref":
      return noteMark(token);
    default:
      return token.content.length > PIECE_LENGTH ? (
        <LongText>{token.content}</LongText>
      ) : (
        token.content
      );
  }
}

/**
 * Each column may take some room before its words are broken. In a reply a table of more than three stands out
 * of the text on both sides for that, and elsewhere, or where the window ends, it is scrolled.
 */
function Table({ token }: { token: Token }) {
  const [head = "", ...rows] = token.content.split("\n");
  const columns = columnsOf(token.info);
  const isReply = use(MarkdownPlace) === "reply";
  const room = isReply ? `min(100cqw - 2rem, ${(columns.length - 1) * 20}rem)` : "0px";
  const isLong = rows.length > MANY_ROWS;
  const widths = isLong ? widthsOf([head, ...rows.slice(0, MANY_ROWS)], columns.length) : [];
  const sum = (most: number) => widths.reduce((sum, width) => sum + Math.min(width, most), 0);
  const size = isLong && { width: `${sum(50)}rem`, minWidth: `${sum(NARROW.length)}rem` };
  const cells = columns.map((delimiter, at) => cx(alignment(delimiter), NARROW[widths[at] ?? 0]));
  return (
    <div dir={token.level === 0 ? "auto" : undefined} className="my-3 flex flex-col items-center">
      <div className="w-max min-w-full overflow-x-auto" style={{ maxWidth: `max(100%, ${room})` }}>
        <table
          className={cx(looks.table, isLong && LONG_TABLE, columns.length === 2 && COMMANDS)}
          style={{ maxWidth: `max(100%, ${columns.length * 7}rem)`, ...size }}
        >
          <Columns value={cells.join("|")}>
            <thead>
              <Row item={head} tag="th" />
            </thead>
            <Bunches items={rows} View={Row} Box={Rows} />
          </Columns>
        </table>
      </div>
    </div>
  );
}

/** In characters: a date or a name stays in one line, however long the texts beside it are. */
const SHORT = 16;
/** So many have some words in each line, also in a table that is scrolled. */
const LONG = 60;
const MANY_ROWS = 200;
/**
 * Its rows are laid out only where they are in sight, but for those at which a chat may open. So narrow
 * columns get their width from the first rows, and the others share the rest.
 */
const LONG_TABLE =
  "block [&>*]:block [&_tr]:table [&_tr]:w-full [&_tr]:table-fixed [&_:is(td,th)]:whitespace-normal! [&_:is(a,code)]:max-w-full! [&>tbody]:[contain-intrinsic-height:auto_50rem] [&>tbody:nth-last-child(n+4)]:[content-visibility:auto]";
/** By their width in rem. */
const NARROW = ["", "", "", "", "w-16", "w-20", "w-24", "w-28", "w-32", "w-36"];

/** The looks of their cells, parted by bars. */
const Columns = createContext("");

const Rows = ({ children }: BoxProps) => <tbody>{children}</tbody>;

const Row = memo(({ item, tag = "td" }: BunchedProps<string> & { tag?: "td" | "th" }) => {
  const definitions = use(Definitions);
  const columns = use(Columns).split("|");
  const cells = cellsOf(item, columns.length);
  const children = columns.map((look, at) => {
    const cell = cells[at] ?? "";
    const room = cell.length <= SHORT ? "whitespace-nowrap" : cell.length > LONG && "min-w-40";
    const className = cx(looks[tag], room, look);
    // In a copied text the browser leaves out an empty first cell, and the others would move there.
    const content = cell || at > 0 ? elementsOf(readCell(cell, definitions)) : "\u00A0";
    return createElement(tag, { className }, content);
  });
  return createElement("tr", null, ...children);
});

const SoftBreak = () => (use(MarkdownPlace) === "file" ? " " : <br />);

const noteMark = ({ meta }: Token) => <sup className="text-ink-muted">[{String(meta?.label)}]</sup>;

/** "5 % [1]" keeps its brackets, and a link without words shows where it leads. */
function link(token: Token, words: readonly ReactNode[]): ReactNode {
  const [href, title] = [attribute(token, "href"), attribute(token, "title")];
  const isNumber = words.length === 1 && /^\d+$/.test(String(words[0]));
  return (
    <Link href={href}>
      {isNumber
        ? `[${words[0]}]`
        : createElement(Fragment, null, ...(words.length ? words : [href]))}
      {title && !token.meta?.label && ` (${title})`}
    </Link>
  );
}

function listItem(token: Token, children: readonly ReactNode[]): ReactNode {
  const isDone = taskOf(token);
  if (isDone === null) {
    // Many lists have a "1." before each item, and mean that they are counted.
    const value = token.info === "1" ? undefined : token.info || undefined;
    return createElement("li", { className: looks.li, value }, ...children);
  }
  const Box = isDone ? SquareCheck : Square;
  const box = (
    <Box
      aria-label={isDone ? "Done" : "Open"}
      className="-ms-5 me-2 mt-[-2px] inline size-3.5 text-ink-muted"
    />
  );
  return createElement("li", { className: cx(looks.li, "list-none") }, box, ...children);
}

function alignment(delimiter: string): string {
  if (delimiter.endsWith(":")) return delimiter.startsWith(":") ? "text-center" : "text-right";
  return delimiter.startsWith(":") ? "text-left" : "text-start";
}

const attribute = (token: Token, name: string): string => String(token.attrGet(name) ?? "");

/**
 * The page's own address holds its route, so no link may ever be followed in it. Its words may name
 * another address than the one that it leads to.
 */
function Link({ href, children }: { href: string; children?: ReactNode }) {
  const open = (event: MouseEvent) => {
    event.preventDefault();
    // The other buttons open a menu, or lead back and forward.
    if (event.button < 2) openWebAddress(href);
  };
  return (
    <a
      href={href}
      title={href}
      onClick={open}
      onAuxClick={open}
      className="text-accent underline decoration-accent/40 underline-offset-2 hover:decoration-accent"
    >
      {children}
    </a>
  );
}
