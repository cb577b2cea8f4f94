import { compareText } from "../../shared/compare.ts";
import type { ConversationSummary, GoalSummary } from "../../shared/conversations.ts";
import type { AgentWork } from "../hq-state/work-store.ts";
import { localClock } from "../words/times.ts";
import { isUnfinishedGoal } from "./goal-words.ts";

const DAY_MS = 86_400_000;

/** What an agent does on its own, in one line; null when there is nothing to tell. */
export function agentWorkLine(
  chats: readonly ConversationSummary[],
  work?: AgentWork,
  now: number = Date.now(),
): string | null {
  const goal = goalToTell(chats);
  if (goal?.status === "limit_reached") return "Goal limit reached";
  if (isLimited(goal, work)) return "Limit reached";
  if (goal) return goalLine(goal, work);

  const [next] = (work?.routines ?? [])
    .flatMap(({ purpose, state, nextRunAt }) =>
      purpose === "routine" && state === "active" && nextRunAt ? [nextRunAt] : [],
    )
    .filter((runAt) => Date.parse(runAt) >= now && Date.parse(runAt) <= now + DAY_MS)
    .toSorted((a, b) => Date.parse(a) - Date.parse(b));
  return next ? `Next routine ${localClock(next)}` : null;
}

/** Of the agent's unfinished goals, the one that changed last. */
export function goalToTell(chats: readonly ConversationSummary[]): GoalSummary | undefined {
  const isAway = chats.some(({ offline }) => offline);
  return (
    chats
      .flatMap(({ goal, status }) => (goal && status !== "archived" ? goal : []))
      // While the HQ is away nobody knows whether it works on one.
      .filter((goal) => isUnfinishedGoal(goal) && !(isAway && goal.status === "active"))
      .sort((a, b) => compareText(b.updatedAt, a.updatedAt))[0]
  );
}

/** Whether a limit keeps the agent from its goal, or from all that it does on its own. */
export function isLimited(goal: GoalSummary | undefined, work: AgentWork | undefined): boolean {
  const isDayOver = work?.autonomy?.limitReached === true;
  if (!goal) return isDayOver;
  if (goal.status !== "waiting") return goal.status === "limit_reached";
  const record = recordOf(goal, work);
  return record ? record.reason?.code === "daily_limit" : isDayOver;
}

export const goalProgress = ({ checksVerified, checksTotal }: GoalSummary): string =>
  `Working on goal · ${checksVerified} of ${checksTotal}`;

function goalLine(goal: GoalSummary, work: AgentWork | undefined): string | null {
  switch (goal.status) {
    case "active":
      return goalProgress(goal);
    case "waiting": {
      const record = recordOf(goal, work);
      if (!record) return "Goal waiting";
      return record.reason?.code === "retry_delay"
        ? "Goal waiting to retry"
        : "Goal waiting for input";
    }
    case "paused":
      return "Goal paused";
    case "blocked":
      return "Goal blocked";
    default:
      return null;
  }
}

const recordOf = ({ id }: GoalSummary, work: AgentWork | undefined) =>
  work?.goals.find((goal) => goal.id === id);
