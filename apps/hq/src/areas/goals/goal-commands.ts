import { isRecord } from "@orvanta/desktop/shared/records.ts";
import type { GoalOperation, GoalSnapshot } from "@orvanta/desktop/shared/work.ts";
import { Failure } from "../../failure.ts";
import { type Body, oneOf, text } from "../../routes/fields.ts";
import { openRecords } from "../../store/records.ts";
import type { HqCore } from "../area.ts";
import { type Goal, hasEnded, newGoal, withObjective, withStatus } from "./goal.ts";
import type { GoalBook } from "./goal-book.ts";
import type { Pursuit } from "./pursuit.ts";

export const HAS_A_GOAL = "This chat already has a goal. Clear it first.";

const TYPES: readonly GoalOperation["type"][] = ["create", "pause", "resume", "edit", "clear"];

/** Runs a command once, and only on the goal as its sender knew it. */
export function createGoalCommands(core: HqCore, book: GoalBook, pursuit: Pursuit) {
  const answers = openRecords<GoalSnapshot>(core.database, "goal-command");

  function outcome(conversationId: string, body: Body): Goal {
    const { agentId, status } = core.conversations.get(conversationId);
    const operation = isRecord(body.operation) ? body.operation : {};
    const type = oneOf(operation, "type", TYPES);
    const objective = () => text(operation, "objective").trim();
    const goal = book.find(conversationId);
    const refusal = (reason: string, sentence: string) =>
      new Failure(reason === "revision_conflict" ? reason : "validation_failed", sentence, {
        status: 409,
        details: { reason, snapshot: book.snapshot(conversationId) },
      });

    if (status === "archived" && (type === "create" || type === "resume")) {
      throw refusal("archived", "This chat is archived. Restore it first.");
    }
    if (type === "create") {
      core.agents.get(agentId);
      if (goal && !hasEnded(goal)) throw refusal("goal_exists", HAS_A_GOAL);
      return newGoal({ agentId, conversationId, objective: objective(), createdBy: "user" });
    }
    if (!goal || goal.id !== body.goalId || goal.controlRevision !== body.expectedControlRevision) {
      throw refusal("revision_conflict", "The goal has changed.");
    }
    if (type === "clear") return withStatus(goal, "cancelled");
    if (hasEnded(goal)) throw refusal("goal_ended", "This goal has ended.");
    if (type === "edit") return withObjective(goal, objective());
    if (type === "resume") return withStatus(goal, "active");
    return withStatus(goal, "paused", { code: "user", message: "You paused the goal." });
  }

  return (conversationId: string, body: Body): GoalSnapshot => {
    const key = `${conversationId} ${text(body, "requestId")}`;
    const known = answers.get(key);
    if (known) return known;
    pursuit.set(outcome(conversationId, body));
    return answers.put(key, book.snapshot(conversationId));
  };
}
