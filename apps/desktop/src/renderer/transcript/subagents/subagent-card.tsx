import { Users } from "lucide-react";
import { useEffect } from "react";
import type { SubagentEntry } from "../../../shared/conversations.ts";
import { visibleText } from "../../../shared/visible-text.ts";
import {
  isOneShotBlocked,
  isTerminalSubagentStatus,
  resolveSubagentQuestion,
  resolveSubagentStatus,
  type SubagentGroup,
  type SubagentStatus,
} from "../../chat-state/subagent-groups.ts";
import { openQuestionOf } from "../../chat-state/subagent-rows.ts";
import {
  formatUsage,
  subagentStatusLabel,
  subagentTitle,
} from "../../chat-state/subagent-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useModelLabel } from "../../providers/use-available-models.ts";
import { Badge } from "../../ui/badge.tsx";
import { cx } from "../../ui/cx.ts";
import { ReadFailure } from "../../ui/read-state.tsx";
import { Markdown } from "../markdown/markdown.tsx";
import { useCardPlace } from "./card-place.ts";
import { SubagentComposer } from "./subagent-composer.tsx";
import { SubagentMeta } from "./subagent-meta.tsx";
import { SubagentNotice } from "./subagent-notice.tsx";
import { SubagentStatusIcon } from "./subagent-status.tsx";
import { SubagentTranscript } from "./subagent-transcript.tsx";

interface SubagentCardProps {
  group: SubagentGroup;
  /** What the HQ lists about it, which is newer than what the reply tells. */
  entry: SubagentEntry | undefined;
  isStreaming: boolean;
}

const HEADER =
  "flex h-9 w-full items-center gap-2 rounded-control px-2.5 text-left -outline-offset-2";

export function SubagentCard({ group, entry, isStreaming }: SubagentCardProps) {
  const id = group.subagentId;
  const { depth, isSelected } = useCardPlace();
  const isInteractive = depth === 0 && isSelected;
  const isLive = isSelected || isStreaming;
  const status = resolveSubagentStatus(group, entry);
  const hasEnded = isTerminalSubagentStatus(status);
  const canSend = !hasEnded && !isOneShotBlocked(entry);
  const isOpen = useChatStore(({ subagentUi }) => isInteractive && !!subagentUi[id]?.expanded);

  // The HQ tells a question once and doesn't keep that frame: after a reload only the list knows
  // that the sub-agent waits, and only its transcript what for.
  const told = depth === 0 && isLive ? resolveSubagentQuestion(group, entry) : undefined;
  const asksUntold = isInteractive && status === "waiting" && !told;
  const question = useChatStore((state) => (asksUntold ? openQuestionOf(state, id) : told));
  const asks = asksUntold || told !== undefined;
  const isFollowed = isOpen || asksUntold;
  useFollowing(id, isFollowed);
  const failure = useChatStore(({ openErrorByConversation: errors }) => isFollowed && errors[id]);

  const title = subagentTitle(group);
  const header = (
    <>
      <SubagentStatusIcon status={status} live={isLive} />
      <Users aria-hidden="true" className="size-3.5 shrink-0 text-ink-faint" />
      <span className="max-w-1/3 shrink-0 truncate font-medium">{title}</span>
      <span className="sr-only">{subagentStatusLabel(status)}</span>
      <span className="min-w-0 flex-1 truncate text-ink-muted">{group.detail}</span>
      {depth === 0 && !isLive && (
        <Badge title="A snapshot of this message — this child is not being re-read here">
          Snapshot
        </Badge>
      )}
      <SubagentMeta
        toolCallCount={Math.max(group.toolCallCount, entry?.toolCallCount ?? 0)}
        startedAt={group.startedAt}
        endedAt={group.endedAt ?? entry?.endedAt}
        isRunning={!hasEnded && isLive}
      />
    </>
  );

  return (
    <article
      aria-label={`Sub-agent ${group.name ?? title}`}
      className={cx(
        "relative min-w-0 rounded-control text-ui ring-1 ring-inset",
        status === "failed" ? "bg-bad-soft/40 ring-bad/25" : "bg-panel ring-line",
      )}
    >
      {isInteractive ? (
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => useChatStore.getState().toggleSubagent(id)}
          className={cx(HEADER, "hover:bg-hover")}
        >
          {header}
        </button>
      ) : (
        <div className={HEADER}>{header}</div>
      )}
      <div className="space-y-3 px-3 pt-1 pb-3 empty:hidden">
        {asks && (
          <div className="space-y-2">
            <p data-selectable dir="auto" className="wrap-anywhere text-body text-warn">
              {visibleText(question ?? subagentStatusLabel("waiting"))}
            </p>
            {isInteractive && (
              <SubagentComposer
                subagentId={id}
                placeholder="Answer this sub-agent…"
                disabled={!canSend}
                onSend={(text) =>
                  useChatStore.getState().resumeSubagent(id, text, { answering: true })
                }
              />
            )}
          </div>
        )}
        {isInteractive && <SubagentNotice subagentId={id} />}
        {failure && (
          <ReadFailure onRetry={() => useChatStore.getState().loadSubagentTranscript(id)}>
            {failure}
          </ReadFailure>
        )}
        {isOpen && <Body group={group} status={status} canSend={canSend} asks={asks} />}
      </div>
    </article>
  );
}

/** Keeps the sub-agent's transcript read and live. */
function useFollowing(id: string, isWanted: boolean): void {
  useEffect(() => {
    if (!isWanted) return;
    const { subscribeSubagent, unsubscribeSubagent } = useChatStore.getState();
    subscribeSubagent(id);
    return () => unsubscribeSubagent(id);
  }, [id, isWanted]);
}

interface BodyProps {
  group: SubagentGroup;
  status: SubagentStatus;
  canSend: boolean;
  asks: boolean;
}

function Body({ group, status, canSend, asks }: BodyProps) {
  const { subagentId: id, description, report, model, usage } = group;
  const modelLabel = useModelLabel();
  const footer = [model && modelLabel(model), formatUsage(usage)].filter(Boolean).join(" · ");
  return (
    <>
      <div data-selectable className="text-ink-muted text-small">
        <p>
          Status: <span className="text-ink">{subagentStatusLabel(status)}</span>
        </p>
        {description && <p className="wrap-anywhere">{description}</p>}
      </div>
      <div className="@container space-y-3 border-line-strong border-l-2 pl-3">
        <SubagentTranscript subagentId={id} />
      </div>
      {report && (
        <div className="max-h-56 overflow-y-auto rounded-control bg-raised px-3 py-2">
          <Markdown>{report}</Markdown>
        </div>
      )}
      {!asks && (
        <div className="space-y-1.5">
          <SubagentComposer
            subagentId={id}
            placeholder="Type into this sub-agent's transcript…"
            disabled={!canSend}
            onSend={(text) => useChatStore.getState().resumeSubagent(id, text)}
          />
          {!canSend && (
            <p className="text-ink-faint text-small">
              {isTerminalSubagentStatus(status)
                ? "This sub-agent has finished — no further messages."
                : "This sub-agent type is one-shot and cannot be resumed."}
            </p>
          )}
        </div>
      )}
      {footer && (
        <p title={model} className="font-mono text-ink-faint text-micro">
          {footer}
        </p>
      )}
    </>
  );
}
