import { randomUUID } from "node:crypto";
import type { Scenario } from "../../agent/scenarios/scenario.ts";
import type { Step } from "../../agent/steps.ts";
import { postNotice } from "../../chat/turns.ts";
import { conflict } from "../../failure.ts";
import type { Area, HqCore, Need, Place } from "../area.ts";
import type { Limits } from "../limits.ts";
import { openTitledChat } from "../titled-chat.ts";
import { type Goal, hasEnded, newGoal, withStatus } from "./goal.ts";
import { openGoalBook } from "./goal-book.ts";
import { createGoalCommands, HAS_A_GOAL } from "./goal-commands.ts";
import { createPursuit } from "./pursuit.ts";

/** Objectives that an agent pursues over many turns. */
export function openGoals(core: HqCore, limits: Limits): Area {
  const { agents, store, log } = core;
  const book = openGoalBook(core);
  const pursuit = createPursuit(core, book, limits);
  const command = createGoalCommands(core, book, pursuit);

  /** A chat command that sets a goal, unless the chat has one. */
  const setting = (goalOf: (place: Place, words: string) => Goal): Scenario["steps"] => ({
    read(words, conversationId) {
      const known = book.find(conversationId);
      if (known && !hasEnded(known)) return refusal(HAS_A_GOAL);
      const goal = goalOf(
        { agentId: core.conversations.get(conversationId).agentId, conversationId },
        words,
      );
      if (!goal.objective) return refusal("Name the goal: /goal <objective>");
      const act = () => {
        pursuit.set(goal);
        return [{ say: "That's my goal now. I'll work on it until every check passes." }];
      };
      return [{ act }];
    },
  });

  const furnishWith = (agentId: string, title: string, goalOf: (place: Place) => Goal) => {
    const goal = goalOf({ agentId, conversationId: openTitledChat(core, agentId, title) });
    const text = `Goal: ${goal.objective}`;
    log.change(goal.conversationId, (draft) => {
      postNotice(draft, { kind: "goal", text });
      draft.patch({ lastMessagePreview: text });
    });
    pursuit.set(goal);
  };

  const needsYou = (goal: Goal): Need[] => {
    const { id, agentId, conversationId, objective, updatedAt: createdAt } = goal;
    const chat = store.summary(conversationId);
    const trouble = troubleOf(goal);
    if (!chat || chat.status === "archived" || !trouble) return [];
    const title = `“${objective}” ${trouble}`;
    return [{ id: `goal:${id}`, kind: "goal", agentId, conversationId, title, createdAt, ref: {} }];
  };

  return {
    capabilities: ["long-horizon-v1"],
    routes: {
      "GET /conversations/:id/goal": ({ params: [id] }) => book.snapshot(id),
      "POST /conversations/:id/goal/commands": ({ params: [id], body }) => ({
        snapshot: command(id, body),
      }),
      "GET /agents/:id/goals": ({ params: [id] }) => {
        agents.get(id);
        return { items: book.all().filter(({ agentId }) => agentId === id) };
      },
    },
    scenarios: [
      {
        command: "/goal",
        takes: "<objective>",
        about: "a goal that the agent works through, check by check",
        steps: setting((place, objective) => newGoal({ ...place, objective, createdBy: "user" })),
      },
      {
        command: "/goal-blocked",
        about: "a goal that can't go on without you",
        steps: setting(blockedGoal),
      },
    ],
    needsYou: () => book.all().flatMap(needsYou),
    furnish([mira, , , , wren]) {
      const objective = "Compare the three cheapest heat pumps and recommend one";
      furnishWith(mira.id, "Heat pumps", (place) =>
        newGoal({ ...place, objective, createdBy: "user" }),
      );
      furnishWith(wren.id, "Release 2.4", blockedGoal);
    },
    beforeArchive(conversationId) {
      const status = book.find(conversationId)?.status;
      if (status === "active" || status === "waiting") {
        throw conflict("The agent is still working on this chat's goal.", "goal");
      }
    },
    forgetConversation: book.remove,
    forgetAgent(id) {
      for (const goal of book.all()) {
        if (goal.agentId === id && !hasEnded(goal)) pursuit.set(withStatus(goal, "cancelled"));
      }
    },
    close: pursuit.close,
  };
}

/** Why it can't go on without the user. */
function troubleOf({ status, reason }: Goal): string | undefined {
  if (status === "blocked") return "is blocked";
  if (status === "limit_reached") return "reached its limit";
  return status === "waiting" && !reason?.wakeAt ? "waits for you" : undefined;
}

const refusal = (error: string): Step[] => [
  {
    refuse: { code: "validation_failed", error, retryable: false, details: { goalCommand: true } },
  },
  { notice: { kind: "goal", text: error } },
];

function blockedGoal(place: Place): Goal {
  const goal = newGoal({ ...place, objective: "Publish release 2.4", createdBy: "agent" });
  const evidence = [{ id: randomUUID(), success: false, summary: "The upload was refused." }];
  return withStatus({ ...goal, iteration: 1, evidence }, "blocked", {
    code: "needs_access",
    message: "The download server doesn't accept the deploy key.",
    repairAction: "Renew the key, then resume the goal.",
  });
}
