import type { GoalSummary } from "../../shared/conversations.ts";
import type { GoalRecord, GoalStatus } from "../../shared/work.ts";
import { formatDuration } from "../words/durations.ts";
import { localClock } from "../words/times.ts";

export const VERIFIED_FROM_REPLY = "Verified from the reply text";

export interface GoalState {
  readonly label: string;
  readonly glyph:
    | "checking"
    | "working"
    | "waiting"
    | "paused"
    | "blocked"
    | "limit"
    | "done"
    | "cancelled"
    | "unknown";
}

export function goalStateLabel(
  status: string,
  activity?: string,
  reasonCode?: string,
  wakeAt?: string,
  /** Its agent is off. */
  isHeld = false,
): GoalState {
  if (status === "waiting") {
    return { label: waitingLabel(reasonCode, localClock(wakeAt)), glyph: "waiting" };
  }
  if (status !== "active") return STATES.get(status) ?? { label: "Goal", glyph: "unknown" };
  if (isHeld) return { label: "Waiting · the agent is disabled", glyph: "waiting" };
  if (activity === "verifying") return { label: "Checking result", glyph: "checking" };
  return { label: activity === "stopping" ? "Stopping" : "Working", glyph: "working" };
}

const STATES = new Map<string, GoalState>([
  ["paused", { label: "Paused", glyph: "paused" }],
  ["blocked", { label: "Blocked", glyph: "blocked" }],
  ["limit_reached", { label: "Limit reached", glyph: "limit" }],
  ["completed", { label: "Completed", glyph: "done" }],
  ["cancelled", { label: "Cleared", glyph: "cancelled" }],
]);

function waitingLabel(reasonCode: string | undefined, time: string | null): string {
  switch (reasonCode) {
    case "daily_limit":
      return time
        ? `Waiting · daily limit reached · continues at ${time}`
        : "Waiting · daily limit reached";
    case "retry_delay":
      return time ? `Waiting · retrying at ${time}` : "Waiting to retry";
    default:
      return "Waiting for input";
  }
}

const UNFINISHED: readonly GoalStatus[] = [
  "active",
  "waiting",
  "paused",
  "blocked",
  "limit_reached",
];

/** Still the agent's to pursue, whether it works on it now or not. */
export const isUnfinishedGoal = ({ status }: Pick<GoalSummary, "status">): boolean =>
  UNFINISHED.includes(status);

/** Those of an objective that was edited away don't count. */
export const checksOf = ({ criteria, scopeRevision }: GoalRecord): GoalRecord["criteria"] =>
  criteria.filter((check) => check.scopeRevision === scopeRevision);

/** Where the goal band stands: in place of the pinned strips, above them, or nowhere. */
export function goalBandMode(
  goal: Pick<GoalSummary, "id" | "status"> | null | undefined,
  dismissedGoalId?: string,
): "none" | "absorb" | "above" {
  if (!goal) return "none";
  if (isUnfinishedGoal(goal)) return "absorb";
  return goal.status === "cancelled" || goal.id === dismissedGoalId ? "none" : "above";
}

export function goalMetaLine(
  summary: Pick<GoalSummary, "checksVerified" | "checksTotal" | "iteration">,
  record: Pick<GoalRecord, "pursuingDurationMs" | "usage"> | null | undefined,
): string {
  const { checksVerified, checksTotal, iteration } = summary;
  const parts = [`${checksVerified} of ${checksTotal} checks`, `iteration ${iteration}`];
  if (record) {
    parts.push(formatDuration(record.pursuingDurationMs));
    const { usdEstimate } = record.usage;
    if (usdEstimate !== null) parts.push(`USD ${usdEstimate.toFixed(2)}`);
  }
  return parts.join(" · ");
}

export function limitsLine(limits: NonNullable<GoalRecord["limits"]>): string {
  const { maxIterations, maxDurationMs, maxProviderRequests, maxTokens } = limits;
  const parts = [
    `${maxIterations} iterations`,
    formatDuration(maxDurationMs),
    `${maxProviderRequests} requests`,
  ];
  if (maxTokens !== null) parts.push(`${maxTokens.toLocaleString("en-US")} tokens`);
  return parts.join(" · ");
}

export const startedBy = ({ createdBy }: Pick<GoalRecord, "createdBy">, agentName: string) =>
  createdBy === "agent" ? `Started by ${agentName}` : "Started by you";

export function goalErrorSentence(reason: string, hqMessage: string): string {
  if (reason === "revision_conflict") return "The goal changed. Try again.";
  if (reason === "goal_busy") return "The goal is busy. Try again in a moment.";
  return hqMessage;
}

export interface VisibleCheck {
  readonly id: string;
  readonly text: string;
  readonly verified: boolean;
  readonly fromReply: boolean;
}

/** Agents note a check's id behind its text. */
const INTERNAL_ID =
  /\s*\((?:id\s*[:=]?\s*)?[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}\)/gi;

/** The checks as people read them: without ids, and each once. */
export function visibleChecks(
  criteria: readonly Pick<
    GoalRecord["criteria"][number],
    "id" | "description" | "status" | "verifiedBy"
  >[],
): VisibleCheck[] {
  const named = criteria.map((check) => ({
    ...check,
    text: check.description.replace(INTERNAL_ID, "").replace(/\s+/g, " ").trim(),
  }));
  const checks = Map.groupBy(named, ({ text }) => text.toLowerCase());
  checks.delete("");
  return [...checks.values()].flatMap((same) => {
    const [first] = same;
    if (!first) return [];
    const proofs = same.filter(({ status }) => status === "verified");
    const verified = proofs.length > 0;
    const fromReply = verified && proofs.every(({ verifiedBy }) => verifiedBy === "reply");
    return { id: first.id, text: first.text, verified, fromReply };
  });
}
