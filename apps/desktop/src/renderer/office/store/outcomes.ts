import type { ConversationSummary } from "../../../shared/conversations.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestSegment } from "../../chat-state/projection/segments.ts";
import { withoutKey } from "../../lib/without.ts";
import type { Outcomes, RunOutcome } from "../model/model.ts";

/** How the latest run ended: nothing while it goes on, and nothing if it was stopped. */
export function outcomeOf(projection: ConversationProjection): RunOutcome | undefined {
  const { id: conversationId, activeTurnId } = projection.conversation;
  const reply = newestSegment(projection);
  if (activeTurnId !== null || !reply) return undefined;
  const { runId, status: outcome } = reply;
  const hasEnded = outcome === "completed" || outcome === "failed";
  return hasEnded ? { conversationId, runId, outcome } : undefined;
}

export const withOutcomes = (outcomes: Outcomes, ended: readonly RunOutcome[]): Outcomes =>
  ended.length === 0
    ? outcomes
    : { ...outcomes, ...Object.fromEntries(ended.map((one) => [one.conversationId, one])) };

/** Without the outcomes of conversations that are gone or run again. */
export function forgetEnded(outcomes: Outcomes, rows: readonly ConversationSummary[]): Outcomes {
  return Object.values(outcomes).reduce((kept, { conversationId, runId }) => {
    const row = rows.find(({ id }) => id === conversationId);
    const stands = row && row.status !== "deleted" && !showsNewRun(row, runId);
    return stands ? kept : withoutKey(kept, conversationId);
  }, outcomes);
}

const showsNewRun = ({ status, activeTurnId }: ConversationSummary, runId: string): boolean =>
  activeTurnId === null ? status === "running" : activeTurnId !== runId;
