import { Link } from "@tanstack/react-router";
import { ChevronUp, X } from "lucide-react";
import { useEffect, useId } from "react";
import type { GoalSummary } from "../../../shared/conversations.ts";
import type { GoalOperation } from "../../../shared/work.ts";
import { useToastIfLeft } from "../../asking/use-refusal.ts";
import { useGoalStore } from "../../chat-state/goal-store.ts";
import { goalMetaLine, goalStateLabel } from "../../chat-state/goal-words.ts";
import type { Workers } from "../../chat-state/subagent-groups.ts";
import { useHeldGoal } from "../../chat-state/use-held-goal.ts";
import { SubagentDots } from "../../transcript/subagents/subagent-status.tsx";
import { Button, buttonClass } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { LinkButton } from "../../ui/link-button.tsx";
import { plural } from "../../words/plural.ts";
import { type SelectedChat, useAgentName } from "../selected-chat.ts";
import { commandWord, goalCommands } from "./goal-commands.ts";
import { GoalControls } from "./goal-controls.tsx";
import { GoalDetails } from "./goal-details.tsx";
import { StateGlyph } from "./state-glyph.tsx";

interface GoalBandProps {
  chat: SelectedChat;
  goal: GoalSummary;
  workers: Workers | null;
  dismissible: boolean;
}

/** One goal of one chat. It is made anew for any other, so that no open edit can hit that one. */
export function GoalBand({ chat, goal, workers, dismissible }: GoalBandProps) {
  const { key: id } = chat;
  const agentName = useAgentName(chat);
  const record = useGoalStore(({ snapshots }) => {
    const read = snapshots[id]?.goal;
    return read?.id === goal.id ? read : null;
  });
  const pending = useGoalStore((state) => state.pending[id]);
  const error = useGoalStore(({ errors }) => errors[id]);
  const showsDetails = useGoalStore(({ expanded }) => expanded[id] === true) && record !== null;
  const isMissing = useGoalStore(({ snapshots }) => snapshots[id] === null);
  const { load, retry, command, toggleExpanded, dismiss } = useGoalStore.getState();
  const sayIfLeft = useToastIfLeft();
  const act = async (operation: GoalOperation) => {
    await command(id, operation);
    const failure = useGoalStore.getState().errors[id];
    sayIfLeft(failure ? `The goal could not be changed: ${failure}` : null);
  };
  const detailsId = useId();

  const { isEditable: isReachable } = chat;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the summary tells that there is news
  useEffect(() => {
    if (isReachable) void load(id);
  }, [load, id, goal.updatedAt, isReachable]);

  const { status, activity, objective } = record ?? goal;
  const { code, wakeAt } = record?.reason ?? {};
  const isHeld = useHeldGoal(chat.agentId, id);
  const { label, glyph } = goalStateLabel(status, activity, code, wakeAt, isHeld);
  const { main, editable, clearable } = goalCommands(status, code);

  return (
    <section
      aria-label={`Goal: ${label}`}
      className="relative flex min-h-10 flex-col rounded-card bg-panel ring-1 ring-line ring-inset"
    >
      <header className="flex min-h-10 shrink-0 items-center gap-2 py-1.5 pr-2 pl-3.5">
        <StateGlyph glyph={glyph} />
        {/* In a chat 900 pixels wide, with its sides, there is room for all that it says. */}
        <div className="flex min-w-0 flex-1 @[53rem]:flex-col @[53rem]:items-stretch items-baseline gap-x-2">
          <p className="flex min-w-0 flex-1 gap-2">
            <span className="max-w-full shrink-0 font-medium">{label}</span>
            <span title={objective} className="truncate text-ink-muted">
              {objective}
            </span>
          </p>
          {glyph !== "unknown" && (
            <p className="@max-sm:hidden shrink-0 text-ink-faint text-small tabular-nums">
              <span className="@[53rem]:hidden">
                {goal.checksVerified} of {goal.checksTotal}
              </span>
              <span className="hidden @[53rem]:inline">{goalMetaLine(goal, record)}</span>
            </p>
          )}
        </div>
        {workers && (
          <>
            <span className="sr-only">{plural(workers.length, "agent")} working</span>
            <SubagentDots workers={workers} />
          </>
        )}
        {(main === "pause" || main === "resume") && (
          <Button size="small" disabled={pending !== undefined} onClick={() => act({ type: main })}>
            {commandWord(main === "pause" ? "Pause" : "Resume", main, pending)}
          </Button>
        )}
        {main === "raise" && record && (
          <Link
            to="/agents/$id"
            params={{ id: record.agentId }}
            search={{ tab: "work", edit: "limit" }}
            className={buttonClass("secondary", "small")}
          >
            Raise limit
          </Link>
        )}
        <IconButton
          label="Show goal details"
          tooltip={isMissing ? "Details need a newer HQ" : "Show goal details"}
          aria-description={isMissing ? "Details need a newer HQ" : undefined}
          size="small"
          aria-expanded={showsDetails}
          aria-controls={showsDetails ? detailsId : undefined}
          aria-disabled={!record}
          onClick={() => record && toggleExpanded(id)}
        >
          <ChevronUp className={cx("transition-transform", showsDetails && "rotate-180")} />
        </IconButton>
        {dismissible && (
          <IconButton label="Dismiss goal" size="small" onClick={() => dismiss(id, goal.id)}>
            <X />
          </IconButton>
        )}
      </header>
      <FailureLine
        className="shrink-0 px-3.5 pb-2.5"
        action={<LinkButton onClick={() => retry(id)}>Try again</LinkButton>}
      >
        {error}
      </FailureLine>
      {!showsDetails && status === "blocked" && (
        <p className="wrap-anywhere -mt-0.5 pr-3.5 pb-2.5 pl-9.5 text-ink-muted empty:hidden">
          {[record?.reason?.message, record?.reason?.repairAction].filter(Boolean).join(" ")}
        </p>
      )}
      {showsDetails && record && (
        <div
          id={detailsId}
          className="flex max-h-[min(26rem,45vh)] min-h-0 flex-col overflow-y-auto border-line border-t"
        >
          <GoalDetails record={record} agentName={agentName} />
          {clearable && (
            <GoalControls
              conversationId={id}
              goalId={record.id}
              objective={record.objective}
              editable={editable}
              pending={pending}
              onEdit={(text) => act({ type: "edit", objective: text })}
              onClear={() => act({ type: "clear" })}
            />
          )}
        </div>
      )}
    </section>
  );
}
