import { compareText } from "../../shared/compare.ts";
import type { ConversationSummary, GoalSummary } from "../../shared/conversations.ts";
import type { AgentWork } from "../hq-state/work-store.ts";
import { clockInWords, localClock } from "../words/times.ts";
import { checksOf, isUnfinishedGoal } from "./goal-words.ts";

const DAY_MS = 86_400_000;

/** What an agent does on its own, in one line; null when there is nothing to tell. */
export function agentWorkLine(
  chats: readonly ConversationSummary[],
  work?: AgentWork,
  now: number = Date.now(),
  /** Without it, this computer's. */
  timeZone?: string,
): string | null {
  const isAway = chats.some(({ offline }) => offline);
  const goals = [
    ...chats.flatMap(({ goal, status }) => (goal && status !== "archived" ? goal : [])),
    ...goalsBeyond(chats, work),
    // While the HQ is away nobody knows whether it works on one.
  ].filter((goal) => isUnfinishedGoal(goal) && !(isAway && goal.status === "active"));
  const [latest] = goals.toSorted((a, b) => compareText(b.updatedAt, a.updatedAt));
  if (latest) return goalLine(latest, work);
  if (!work) return null;
  if (work.autonomy?.limitReached) return "Limit reached";

  const [next] = work.routines
    .flatMap(({ purpose, state, nextRunAt }) =>
      purpose === "routine" && state === "active" && nextRunAt ? [nextRunAt] : [],
    )
    .filter((runAt) => Date.parse(runAt) >= now && Date.parse(runAt) <= now + DAY_MS)
    .toSorted((a, b) => Date.parse(a) - Date.parse(b));
  if (!next) return null;
  return `Next routine ${timeZone ? clockInWords(next, timeZone) : localClock(next)}`;
}

type TellingGoal = Pick<
  GoalSummary,
  "id" | "status" | "checksVerified" | "checksTotal" | "updatedAt"
>;

/** Those of chats that the list doesn't reach. */
const goalsBeyond = (
  chats: readonly ConversationSummary[],
  work: AgentWork | undefined,
): readonly TellingGoal[] =>
  (work?.goals ?? [])
    .filter((goal) => isUnfinishedGoal(goal) && !chats.some(({ id }) => id === goal.conversationId))
    .map((goal) => {
      const checks = checksOf(goal);
      const checksVerified = checks.filter(({ status }) => status === "verified").length;
      return { ...goal, checksVerified, checksTotal: checks.length };
    });

function goalLine(goal: TellingGoal, work: AgentWork | undefined): string | null {
  switch (goal.status) {
    case "active":
      return `Working on goal · ${goal.checksVerified} of ${goal.checksTotal}`;
    case "waiting":
      return waitingLine(goal, work);
    case "paused":
      return "Goal paused";
    case "blocked":
      return "Goal blocked";
    case "limit_reached":
      return "Goal limit reached";
    case "completed":
    case "cancelled":
      return null;
  }
}

function waitingLine({ id }: TellingGoal, work: AgentWork | undefined): string {
  const record = work?.goals.find((goal) => goal.id === id);
  if (!record) return work?.autonomy?.limitReached ? "Limit reached" : "Goal waiting";
  switch (record.reason?.code) {
    case "daily_limit":
      return "Limit reached";
    case "retry_delay":
      return "Goal waiting to retry";
    default:
      return "Goal waiting for input";
  }
}
