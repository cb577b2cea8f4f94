import { Link } from "@tanstack/react-router";
import { CornerDownRight } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { OriginDetail } from "../../../shared/conversations.ts";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import { areAgentsKnown, currentAgentName, useAgentsStore } from "../../hq-state/agents-store.ts";
import { useOverflow } from "../../lib/use-overflow.ts";
import { plural } from "../../words/plural.ts";
import { localClock } from "../../words/times.ts";
import { Markdown } from "../markdown/markdown.tsx";
import { agentOriginDetail } from "./origin-detail.ts";
import { agentMessageBody } from "./origin-text.ts";

const COLLAPSE_LINES = 6;
const COLLAPSE_CHARS = 600;

interface AgentMessageProps {
  detail: OriginDetail | undefined;
  text: string;
  at: string;
}

/** What another agent wrote to this one. */
export function AgentMessageTurn({ detail, text, at }: AgentMessageProps) {
  const [isOpen, setOpen] = useState(false);
  const origin = agentOriginDetail(detail);
  const body = origin ? agentMessageBody(text, origin.messageId) : text;
  const isLong = body.split("\n").length > COLLAPSE_LINES || body.length > COLLAPSE_CHARS;
  const isFolded = isLong && !isOpen;
  const box = useRef<HTMLDivElement>(null);
  const lines = useRef<HTMLDivElement>(null);
  const hidesCode = useOverflow(box, isFolded && body);
  const hidesLines = useOverflow(lines, isFolded && body);
  const isRemoved = useAgentsStore(
    (state) => areAgentsKnown(state) && !state.agents.some(({ id }) => id === origin?.fromAgentId),
  );
  const name = useAgentsStore((state) =>
    origin
      ? currentAgentName(state, { agentId: origin.fromAgentId, agentName: origin.fromAgentName })
      : "another agent",
  );
  const sender = origin && isRemoved ? `${name} (removed)` : name;
  const title = `Message from ${sender}`;
  return (
    <article aria-label={title} className="space-y-1.5 border-line-strong border-l-2 pl-3.5">
      <header className="flex items-center gap-2 text-ink-muted text-small">
        <CornerDownRight className="size-3.5 shrink-0" aria-hidden="true" />
        <span className="min-w-0 truncate">
          Message from{" "}
          {origin && !isRemoved ? (
            <Link
              to="/agents/$id"
              params={{ id: origin.fromAgentId }}
              className="font-medium text-ink -outline-offset-2 hover:underline"
            >
              {sender}
            </Link>
          ) : (
            sender
          )}
        </span>
        <time dateTime={at} className="ml-auto shrink-0 text-ink-faint">
          {localClock(at)}
        </time>
      </header>
      {/* The browser counts no lines in code and tables: they end at the height of six paragraphs. */}
      <div ref={box} className={isFolded ? "max-h-50 overflow-hidden" : ""}>
        <Markdown ref={lines} className={isFolded ? "line-clamp-6" : ""}>
          {body}
        </Markdown>
      </div>
      <footer className="flex gap-4 text-ink-faint text-small empty:hidden">
        {(isOpen || hidesCode || hidesLines) && (
          <button
            type="button"
            aria-expanded={isOpen}
            onClick={() => setOpen(!isOpen)}
            className="rounded-small hover:text-ink"
          >
            {isOpen ? "Show less" : "Show more"}
          </button>
        )}
        {origin && <ThreadLink threadId={origin.threadId} />}
      </footer>
    </article>
  );
}

/** Opens the thread that a message belongs to, and reads it if nobody has yet. */
function ThreadLink({ threadId }: { threadId: string }) {
  const count = useThreadStore(({ details }) => details[threadId]?.thread.messageCount);
  const isKnown = useThreadStore(({ details }) => threadId in details);
  useEffect(() => {
    if (!isKnown) void useThreadStore.getState().load(threadId);
  }, [threadId, isKnown]);
  return (
    <button
      type="button"
      onClick={() => useThreadStore.getState().openPanel(threadId)}
      className="rounded-small hover:text-ink"
    >
      {count ? `Thread · ${plural(count, "message")}` : "Thread"}
    </button>
  );
}
