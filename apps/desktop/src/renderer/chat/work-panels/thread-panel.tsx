import { useEffect, useRef } from "react";
import type { ThreadAction, ThreadMessageRecord } from "../../../shared/work.ts";
import { refusalReason } from "../../chat-state/send-message-result.ts";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import {
  chatOf,
  chatTitleFor,
  shownAgentName,
  THREAD_CLOSED_SENTENCE,
  threadSentence,
} from "../../chat-state/thread-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useChatsAtHand } from "../../chat-state/use-chats-at-hand.ts";
import { useDisabledAgent } from "../../hq-state/agents-store.ts";
import { Markdown } from "../../transcript/markdown/markdown.tsx";
import { ThreadButtons } from "../../transcript/threads/thread-buttons.tsx";
import { useThread } from "../../transcript/threads/use-thread.ts";
import { Badge } from "../../ui/badge.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { localClock } from "../../words/times.ts";
import { END_CLASS, FOLLOWED_CLASS, useFollowEnd } from "../scrolling/use-follow-end.ts";
import { WorkPanel } from "./work-panel.tsx";

type AgentNames = ReadonlyMap<string, string>;

const STATE_WORD = {
  open: { word: "Open", tone: "good" },
  paused: { word: "Paused", tone: "warn" },
  closed: { word: "Closed", tone: "neutral" },
} as const;

/** Everything that two agents wrote to each other. */
export function ThreadPanel({ threadId, onClose }: { threadId: string; onClose: () => void }) {
  const panel = useRef<HTMLElement>(null);
  const { detail, agentNames, isMissing, error, pending, act } = useThread(threadId);
  const { load, retry } = useThreadStore.getState();
  useEffect(() => void load(threadId), [load, threadId]);

  const thread = detail?.thread;
  const names = thread?.participants.map(({ agentId, agentName }) =>
    shownAgentName(agentId, agentName, agentNames),
  );
  const title = names?.join(" and ") || "Thread";
  const state = thread && STATE_WORD[thread.state];
  const onAct = (action: ThreadAction) => {
    // A button that is disabled would take the keyboard with it.
    panel.current?.focus();
    void act(action);
  };

  return (
    <WorkPanel
      ref={panel}
      label={`Thread with ${title}${state ? `, ${state.word.toLowerCase()}` : ""}`}
      title={title}
      actions={state && <Badge tone={state.tone}>{state.word}</Badge>}
      closeLabel="Close thread panel"
      onClose={onClose}
    >
      <div className="p-4 pb-2 empty:hidden">
        {error ? (
          <ReadFailure onRetry={() => retry(threadId)}>{error}</ReadFailure>
        ) : isMissing ? (
          <p className="text-ink-muted">This thread is not on this HQ any more.</p>
        ) : (
          !detail && <Reading>Loading thread…</Reading>
        )}
      </div>
      {detail && <Messages messages={detail.messages} agentNames={agentNames} />}
      {thread && (
        <footer className="shrink-0 space-y-2.5 border-line border-t p-4 text-ink-muted">
          {thread.state === "paused" && <p>{threadSentence(thread, agentNames)}</p>}
          {thread.state === "closed" ? (
            <p>{THREAD_CLOSED_SENTENCE}</p>
          ) : (
            <div className="flex gap-2">
              <ThreadButtons thread={thread} pending={pending} onAct={onAct} />
            </div>
          )}
        </footer>
      )}
    </WorkPanel>
  );
}

function Messages({
  messages,
  agentNames,
}: {
  messages: readonly ThreadMessageRecord[];
  agentNames: AgentNames;
}) {
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLOListElement>(null);
  useFollowEnd(scroller, list, messages);
  useChatsAtHand([...new Set(messages.map(chatOf))]);
  return (
    <div
      ref={scroller}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
      tabIndex={0}
      className={`${FOLLOWED_CLASS} min-h-0 flex-1 -outline-offset-2`}
    >
      <div>
        <ol ref={list} className="space-y-4 p-4">
          {messages.map((message) => (
            <ThreadMessage key={message.id} message={message} agentNames={agentNames} />
          ))}
        </ol>
        <div className={END_CLASS} />
      </div>
    </div>
  );
}

function ThreadMessage({
  message,
  agentNames,
}: {
  message: ThreadMessageRecord;
  agentNames: AgentNames;
}) {
  const { body, status, reason, createdAt, toAgentName } = message;
  const chatTitle = useChatStore(({ conversations }) => chatTitleFor(message, conversations));
  const isOff = useDisabledAgent(message.toAgentId) !== undefined;
  const from = shownAgentName(message.fromAgentId, message.fromAgentName, agentNames);
  const to = shownAgentName(message.toAgentId, toAgentName, agentNames);
  const why = reason && refusalReason(reason, to);
  return (
    <li className="space-y-0.5">
      {/* The arrow points from left to right, however the names are read. */}
      <p className="truncate text-ink-faint text-small [unicode-bidi:normal]">
        <span className="font-medium text-ink-muted">
          <bdi>{from}</bdi> → <bdi>{to}</bdi>
        </span>{" "}
        · {localClock(createdAt)} · {chatTitle}
      </p>
      <Markdown>{body}</Markdown>
      {status === "refused" && (
        <p className="text-small text-warn">{why ? `Not sent: ${why}` : "Not sent"}</p>
      )}
      {status === "queued" && (
        <p className="text-ink-faint text-small">
          Queued until {agentNames.get(message.toAgentId) ?? toAgentName}{" "}
          {isOff ? "is enabled" : "finishes"}
        </p>
      )}
    </li>
  );
}
