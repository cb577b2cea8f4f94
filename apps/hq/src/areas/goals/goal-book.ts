import type { GoalSnapshot } from "@orvanta/desktop/shared/work.ts";
import { openRecords } from "../../store/records.ts";
import type { HqCore } from "../area.ts";
import { type Goal, summaryOf } from "./goal.ts";

export type GoalBook = ReturnType<typeof openGoalBook>;

/** The latest goal of each conversation, whose summary always carries it. */
export function openGoalBook({ database, store, log, conversations }: HqCore) {
  const pages = openRecords<{ readonly cursor: number; readonly goal: Goal }>(database, "goal");
  pages.removeWhere(({ goal }) => !store.summary(goal.conversationId));

  return {
    all: (): Goal[] =>
      pages.all().flatMap(({ goal }) => (store.summary(goal.conversationId) ? [goal] : [])),

    find: (conversationId: string): Goal | undefined =>
      store.summary(conversationId) && pages.get(conversationId)?.goal,

    snapshot(conversationId: string): GoalSnapshot {
      const { agentId } = conversations.get(conversationId);
      return { agentId, cursor: 0, goal: null, ...pages.get(conversationId) };
    },

    remove: pages.remove,

    put(changed: Goal): void {
      const goal = { ...changed, updatedAt: new Date().toISOString() };
      const { conversationId } = goal;
      log.change(conversationId, (draft) => {
        pages.put(conversationId, { cursor: (pages.get(conversationId)?.cursor ?? 0) + 1, goal });
        draft.patch({ goal: summaryOf(goal) });
        draft.announce();
      });
    },
  };
}
