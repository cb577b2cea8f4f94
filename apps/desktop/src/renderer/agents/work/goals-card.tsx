/*
 * Shows an agent's goals in one card, unfinished ones first and then the few that finished last.
 * Each row puts the goal's state, its checks and the title of its chat into words, and a click
 * opens that chat. The sorting and the time in a row use the same moment, so the order agrees with
 * what is read.
 */
import { useNavigate } from "@tanstack/react-router";
import { compareText } from "../../../shared/compare.ts";
import type { GoalRecord } from "../../../shared/work.ts";
import { checksOf, goalStateLabel, isUnfinishedGoal } from "../../chat-state/goal-words.ts";
import { useChatsAtHand } from "../../chat-state/use-chats-at-hand.ts";
import { useHeldGoal } from "../../chat-state/use-held-goal.ts";
import { TitledCard } from "../../ui/card.tsx";
import { dotted } from "../../words/dotted.ts";
import { whenInWords } from "../../words/times.ts";
import { useChatTitle } from "../use-chat-title.ts";
import type { WorkView } from "./work-view.ts";

/**
 * Limits the finished goals only; unfinished ones are all shown, in the order they came in.
 */
const FINISHED_SHOWN = 5;

export function GoalsCard({ view, goals }: { view: WorkView; goals: readonly GoalRecord[] }) {
  const unfinished = goals.filter(isUnfinishedGoal);
  // Sorted before it is cut, so of eight finished goals the five latest remain. The times are
  // compared as text, which gives the order in time only while they are all written in the same
  // format.
  const finished = goals
    .filter((goal) => !isUnfinishedGoal(goal))
    .toSorted((a, b) => compareText(lastTimeOf(b), lastTimeOf(a)))
    .slice(0, FINISHED_SHOWN);
  const shown = [...unfinished, ...finished];
  // Only the chats of goals on show are passed on; finished goals that were cut off add none.
  useChatsAtHand(shown.map(({ conversationId }) => conversationId));
  return (
    <TitledCard title="Goals">
      {unfinished.length === 0 && (
        <p className="text-ink-muted">
          No goal running. Start one in a chat with /goal, or the agent starts one for long work.
        </p>
      )}
      <ul className="-mx-2 -my-1 empty:hidden">
        {shown.map((goal) => (
          <GoalRow key={goal.id} view={view} goal={goal} />
        ))}
      </ul>
    </TitledCard>
  );
}

/**
 * A goal without an end time counts by its last update.
 */
const lastTimeOf = ({ endedAt, updatedAt }: GoalRecord): string => endedAt ?? updatedAt;

function GoalRow({ view: { agentId, now, timeZone }, goal }: { view: WorkView; goal: GoalRecord }) {
  const { conversationId, objective, status, activity, reason } = goal;
  const navigate = useNavigate();
  // Stands in while the title is undefined, as it is for a chat that isn't listed.
  const chatTitle = useChatTitle(conversationId) ?? "A chat";
  const isHeld = useHeldGoal(agentId, conversationId);
  const { label } = goalStateLabel(status, activity, reason?.code, reason?.wakeAt, isHeld);
  const checks = checksOf(goal);
  // Only "verified" counts as met. Three checks with two verified read "2 of 3 checks".
  const met = checks.filter((check) => check.status === "verified").length;
  const open = () =>
    navigate({ to: "/chat", search: { agentId, conversationId, origin: "gateway" } });

  return (
    <li>
      <button
        type="button"
        onClick={open}
        className="flex w-full items-baseline gap-4 rounded-control px-2 py-1.5 text-left transition-colors hover:bg-hover"
      >
        <span className="min-w-0 flex-1">
          <span title={objective} className="block truncate font-medium">
            {objective}
          </span>
          <span className="wrap-anywhere block text-ink-muted text-small">
            {dotted(label, `${met} of ${checks.length} checks`, chatTitle)}
          </span>
        </span>
        <span className="shrink-0 text-ink-faint text-small tabular-nums">
          {whenInWords(lastTimeOf(goal), now, timeZone)}
        </span>
      </button>
    </li>
  );
}
