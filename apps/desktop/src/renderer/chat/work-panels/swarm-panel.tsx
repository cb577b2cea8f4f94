import { Send, Square } from "lucide-react";
import { memo, useEffect, useRef, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import type { SubagentEntry } from "../../../shared/conversations.ts";
import {
  isOneShotBlocked,
  isTerminalSubagentStatus,
  rowStatusOf,
} from "../../chat-state/subagent-groups.ts";
import { subagentDraft } from "../../chat-state/subagent-rows.ts";
import {
  formatTokens,
  subagentReportSummary,
  subagentStatusLabel,
  subagentTitle,
} from "../../chat-state/subagent-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, readDraft } from "../../drafts/drafts.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { keepHeight } from "../../hands/what-goes.ts";
import { SubagentComposer } from "../../transcript/subagents/subagent-composer.tsx";
import { SubagentMeta } from "../../transcript/subagents/subagent-meta.tsx";
import { SubagentNotice } from "../../transcript/subagents/subagent-notice.tsx";
import { SUBAGENT_DOT_COLOR } from "../../transcript/subagents/subagent-status.tsx";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { WorkPanel } from "./work-panel.tsx";

const STATUS_DOT = { ...SUBAGENT_DOT_COLOR, running: "animate-breathe bg-good" };

/** The selected chat's sub-agents as the HQ lists them, wherever their cards stand. */
export function SwarmPanel({ onClose }: { onClose: () => void }) {
  const panel = useRef<HTMLElement>(null);
  const entries = useChatStore((state) => state.subagents);
  const liveIds = useChatStore(
    useShallow(({ subagents }) =>
      subagents.flatMap(({ id, status }) => (isTerminalSubagentStatus(status) ? [] : id)),
    ),
  );
  useEffect(() => {
    const { subscribeSubagent, unsubscribeSubagent } = useChatStore.getState();
    liveIds.forEach(subscribeSubagent);
    return () => liveIds.forEach(unsubscribeSubagent);
  }, [liveIds]);

  return (
    <WorkPanel ref={panel} label="Sub-agents" closeLabel="Close sub-agent panel" onClose={onClose}>
      {entries.length === 0 ? (
        <div className="p-4">
          <NoEntries />
        </div>
      ) : (
        <ul className="min-h-0 flex-1 divide-y divide-line overflow-y-auto">
          {entries.map((entry) => (
            <SubagentRow key={entry.id} entry={entry} />
          ))}
        </ul>
      )}
    </WorkPanel>
  );
}

function NoEntries() {
  const read = useChatStore((state) => state.subagentsRead);
  if (read === null) return <Reading>Loading sub-agents…</Reading>;
  if (read.error !== null) {
    return (
      <ReadFailure onRetry={useChatStore.getState().refreshSubagents}>{read.error}</ReadFailure>
    );
  }
  return (
    <p className="text-ink-muted">
      No sub-agents in this conversation yet. When this agent spawns one, it appears here.
    </p>
  );
}

/** After a long time a chat has had hundreds, and most of them are over. */
const SubagentRow = memo(function SubagentRow({ entry }: { entry: SubagentEntry }) {
  const { id, description, usage, report } = entry;
  const head = useRef<HTMLButtonElement>(null);
  const [isComposing, setComposing] = useState(false);
  const isExpanded = useChatStore(({ subagentUi }) => subagentUi[id]?.expanded ?? false);
  const status = rowStatusOf(entry.status);
  const hasEnded = isTerminalSubagentStatus(status);
  const isBlocked = isOneShotBlocked(entry);
  const showsBox = isComposing && !hasEnded && !isBlocked;
  const store = useChatStore.getState;

  const send = async (text: string) => {
    const typed = draftKey(...subagentDraft(store().selectedKey, id));
    const isSent = await store().resumeSubagent(id, text);
    if (isSent && readDraft(typed, "") === "") setComposing(false);
    focusIfLost(head.current);
  };
  const stop = () => {
    // The button goes with the sub-agent's end, and would take the keyboard with it.
    head.current?.focus();
    void store().stopSubagent(id);
  };

  return (
    <li
      ref={isComposing ? undefined : keepHeight}
      className="hover:bg-hover [contain-intrinsic-height:auto_6rem] [content-visibility:auto]"
    >
      <button
        ref={head}
        type="button"
        aria-expanded={isExpanded}
        onClick={() => store().toggleSubagent(id)}
        className="grid w-full grid-cols-[0.5rem_minmax(0,1fr)_auto] items-center gap-x-2 gap-y-0.5 px-4 pt-3 pb-2 text-left -outline-offset-2"
      >
        <span aria-hidden="true" className={cx("size-2 rounded-full", STATUS_DOT[status])} />
        <span className="truncate font-medium">{subagentTitle(entry)}</span>
        <span className={cx("text-small", status === "waiting" ? "text-warn" : "text-ink-muted")}>
          {subagentStatusLabel(status)}
        </span>
        <span className="col-span-2 col-start-2 flex flex-col gap-0.5">
          <span className="wrap-anywhere line-clamp-2 text-ink-muted">{description}</span>
          <span className="flex justify-between gap-2 text-ink-faint text-small">
            <SubagentMeta {...entry} endedAt={entry.endedAt} isRunning={!hasEnded} />
            {usage && <span>{formatTokens(usage.inputTokens + usage.outputTokens)} tokens</span>}
          </span>
        </span>
      </button>
      <div className="space-y-2 pr-4 pb-3 pl-8 empty:pb-1">
        {hasEnded && report && (
          <p data-selectable className="truncate text-small" title={subagentReportSummary(report)}>
            {subagentReportSummary(report)}
          </p>
        )}
        <SubagentNotice subagentId={id} />
        {!hasEnded && (
          <div className="flex flex-wrap items-center gap-2">
            <Button look="danger" size="small" onClick={stop}>
              <Square aria-hidden="true" className="size-3!" />
              Stop
            </Button>
            <Button
              size="small"
              disabled={isBlocked}
              aria-expanded={showsBox}
              onClick={() => setComposing(!isComposing)}
            >
              <Send aria-hidden="true" className="size-3.5!" />
              Resume
            </Button>
            {isBlocked && (
              <span className="text-ink-faint text-small">one-shot — cannot be resumed</span>
            )}
          </div>
        )}
        {showsBox && (
          <SubagentComposer
            subagentId={id}
            placeholder="Send a message to this sub-agent…"
            autoFocus
            onSend={send}
          />
        )}
      </div>
    </li>
  );
});
