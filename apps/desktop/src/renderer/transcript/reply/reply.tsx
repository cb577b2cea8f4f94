import { CircleSlash } from "lucide-react";
import { useMemo, useState } from "react";
import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { cx } from "../../ui/cx.ts";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { Spinner } from "../../ui/spinner.tsx";
import { type BoxProps, Bunches } from "../bunches.tsx";
import { CopyButton } from "../copy-button.tsx";
import type { ReadOut } from "../markdown/read-out.ts";
import { FailedRunContext } from "../recovery/recovery-card.tsx";
import { ReplyBlockView } from "./reply-block.tsx";
import { createBlockReader, type ReplyBlock } from "./reply-blocks.ts";
import { extractTextFromEvents, tokenCounts } from "./reply-text.ts";
import { SeenBlocks, useSeenBlocks } from "./seen-blocks.ts";

interface ReplyProps {
  events: readonly MobileAgentEvent[];
  status: string;
  /** Without it, a failed reply can't be tried again. */
  runId?: string;
  /** What of it is read out. Sub-agents would all talk at once. */
  news?: ReadOut | undefined;
}

/** What an agent did and wrote in one go, while it does and afterwards. */
export function Reply({ events, status, runId, news }: ReplyProps) {
  const isLive = status === "streaming";
  const [read] = useState(createBlockReader);
  const blocks = useMemo(() => read(events, isLive), [read, events, isLive]);
  const seen = useSeenBlocks(blocks, news);
  if (isLive && events.length === 0) return <ThinkingIndicator />;
  const stopped = STOPPED.get(status);
  const failsSilently = status === "failed" && !endsInError(blocks);
  if (blocks.length === 0 && !stopped && !failsSilently) return null;

  return (
    <article aria-label="Agent's reply" className="group [&>*+*]:mt-3">
      <FailedRunContext value={status === "failed" ? runId : undefined}>
        <SeenBlocks value={seen}>
          <Bunches items={blocks} keyOf={keyOf} View={ReplyBlockView} Box={BunchOfBlocks} />
        </SeenBlocks>
      </FailedRunContext>
      <FailureNotice role={seen ? "alert" : undefined}>
        {failsSilently &&
          "This reply failed. No error details are available. Review any completed work before you continue."}
      </FailureNotice>
      {stopped && (
        <p className="flex items-center gap-2 text-ink-faint text-small">
          <CircleSlash className="size-3.5" aria-hidden="true" />
          {stopped}
        </p>
      )}
      {isLive ? <Working blocks={blocks} /> : <Footer events={events} />}
    </article>
  );
}

/** By status. Without a word, a reply that ended with its HQ would seem complete. */
const STOPPED: ReadonlyMap<string, string> = new Map([
  ["cancelled", "Response cancelled"],
  ["interrupted", "Response interrupted"],
]);

const keyOf = ({ key }: ReplyBlock) => key;

/** Of a long reply, what is out of sight is neither laid out nor painted: an agent may use a thousand tools. */
const BunchOfBlocks = ({ children }: BoxProps) => (
  <div
    data-blocks
    className={cx(
      "contain-layout [contain-intrinsic-height:auto_60rem] [overflow-clip-margin:60rem]",
      // The browser shows them a frame or two late, and a chat opens at its end.
      "[&:has(+[data-blocks])]:[content-visibility:auto]",
      "[&>*+*]:mt-3 [&>[data-tool]+[data-tool]]:mt-0.5 [&>[data-tool]]:isolate",
      // Without the attribute, the browser would ask it of everything, and style the whole page anew for a word.
      "[&:has(>[data-tool]:last-child)+[data-blocks]:has(>[data-tool]:first-child)]:mt-0.5",
    )}
  >
    {children}
  </div>
);

const ThinkingIndicator = () => (
  <p className="flex h-6 items-center gap-2 text-ink-muted">
    <Spinner />
    Thinking…
  </p>
);

const FOOTER = "mt-1! flex h-6 items-center gap-1";

/** A step that runs at the end of the reply shows already that it goes on. */
function Working({ blocks }: { blocks: readonly ReplyBlock[] }) {
  const last = blocks.at(-1);
  const showsIt = last && "isLive" in last && last.isLive;
  return <div className={FOOTER}>{!showsIt && <Spinner className="text-ink-muted" />}</div>;
}

function Footer({ events }: Pick<ReplyProps, "events">) {
  const [text, tokens] = useMemo(
    () => [extractTextFromEvents(events), tokenCounts(events)],
    [events],
  );
  if (!text && !tokens) return null;
  return (
    // A button by itself, which is seldom seen, takes no room of its own.
    <div className={cx(FOOTER, !tokens && "-mb-4 -ml-1")}>
      {tokens && <span className="font-mono text-ink-faint text-micro">{tokens}</span>}
      {text && <CopyButton text={text} />}
    </div>
  );
}

/** The last error has no retry after it. */
const endsInError = (blocks: readonly ReplyBlock[]): boolean =>
  blocks.findLast(({ kind }) => kind === "error" || kind === "retry")?.kind === "error";
