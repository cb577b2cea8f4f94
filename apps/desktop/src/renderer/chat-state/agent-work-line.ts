import { compareText } from "../../shared/compare.ts";
import type { ConversationSummary, GoalSummary } from "../../shared/conversations.ts";
import type { AgentWork } from "../hq-state/work-store.ts";
import { localClock } from "../words/times.ts";
import { checksOf, isUnfinishedGoal } from "./goal-words.ts";

const DAY_MS = 86_400_000;

/** What an agent does on its own, in one line; null when there is nothing to tell. */
export function agentWorkLine(
  chats: readonly ConversationSummary[],
  work?: AgentWork,
  now: number = Date.now(),
): string | null {
  const goal = goalToTell(chats, work);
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

type TellingGoal = Pick<
  GoalSummary,
  "id" | "status" | "checksVerified" | "checksTotal" | "updatedAt"
>;

/** Of the agent's unfinished goals, the one that changed last. */
export function goalToTell(
  chats: readonly ConversationSummary[],
  work: AgentWork | undefined,
): TellingGoal | undefined {
  const isAway = chats.some(({ offline }) => offline);
  const goals = [
    ...chats.flatMap(({ goal, status }) => (goal && status !== "archived" ? goal : [])),
    ...goalsBeyond(chats, work),
  ];
  return (
    goals
      // While the HQ is away nobody knows whether it works on one.
      .filter((goal) => isUnfinishedGoal(goal) && !(isAway && goal.status === "active"))
      .sort((a, b) => compareText(b.updatedAt, a.updatedAt))[0]
  );
}

/** Whether a limit keeps the agent from its goal, or from all that it does on its own. */
export function isLimited(goal: TellingGoal | undefined, work: AgentWork | undefined): boolean {
  const isDayOver = work?.autonomy?.limitReached === true;
  if (!goal) return isDayOver;
  if (goal.status !== "waiting") return goal.status === "limit_reached";
  const record = recordOf(goal, work);
  return record ? record.reason?.code === "daily_limit" : isDayOver;
}

export const goalProgress = ({ checksVerified, checksTotal }: TellingGoal): string =>
  `Working on goal · ${checksVerified} of ${checksTotal}`;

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

const recordOf = ({ id }: TellingGoal, work: AgentWork | undefined) =>
  work?.goals.find((goal) => goal.id === id);
