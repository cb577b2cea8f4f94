import { randomUUID } from "node:crypto";
import type { GoalSummary } from "@orvanta/desktop/shared/conversations.ts";
import type { GoalRecord } from "@orvanta/desktop/shared/work.ts";

export interface Goal extends GoalRecord {
  readonly iteration: number;
}

const CHECKS = [
  "A plan with its steps is written down",
  "Every step of the plan is carried out",
  "The result is summed up in a few words",
];

export function newGoal(
  given: Pick<Goal, "agentId" | "conversationId" | "objective" | "createdBy">,
): Goal {
  return {
    ...given,
    id: randomUUID(),
    controlRevision: 1,
    status: "active",
    iteration: 0,
    scopeRevision: 1,
    criteria: criteriaOf(1),
    evidence: [],
    nextAction: "Write a plan.",
    limits: {
      maxIterations: 20,
      maxDurationMs: 2 * 60 * 60 * 1000,
      maxProviderRequests: 200,
      maxTokens: 1_500_000,
    },
    pursuingDurationMs: 0,
    usage: { usdEstimate: 0 },
    updatedAt: new Date().toISOString(),
  };
}

/** A new state has a new control revision: a command that was meant for the old one is refused. */
export function withStatus(goal: Goal, status: Goal["status"], reason?: Goal["reason"]): Goal {
  const { activity: _activity, reason: _reason, ...kept } = goal;
  return {
    ...kept,
    status,
    controlRevision: goal.controlRevision + 1,
    reason,
    endedAt: hasEnded({ status }) ? new Date().toISOString() : undefined,
  };
}

/** What was verified for the old objective says nothing about the new one. */
export function withObjective(goal: Goal, objective: string): Goal {
  const scopeRevision = goal.scopeRevision + 1;
  const reason = { code: "edited", message: "You changed the objective." };
  return {
    ...withStatus(goal, "paused", reason),
    objective,
    scopeRevision,
    criteria: [...goal.criteria, ...criteriaOf(scopeRevision)],
    nextAction: "Write a plan for the new objective.",
  };
}

export const hasEnded = ({ status }: Pick<Goal, "status">): boolean =>
  status === "completed" || status === "cancelled";

const currentChecks = ({ criteria, scopeRevision }: Goal) =>
  criteria.filter((check) => check.scopeRevision === scopeRevision);

export const openChecks = (goal: Goal) =>
  currentChecks(goal).filter(({ status }) => status !== "verified");

export function summaryOf(goal: Goal): GoalSummary {
  const { id, status, activity, objective, iteration, updatedAt } = goal;
  const checksTotal = currentChecks(goal).length;
  const checksVerified = checksTotal - openChecks(goal).length;
  const counts = { checksVerified, checksTotal, iteration };
  return { id, status, activity, objective, ...counts, updatedAt };
}

const criteriaOf = (scopeRevision: number): Goal["criteria"] =>
  CHECKS.map((description) => ({ id: randomUUID(), description, status: "open", scopeRevision }));
