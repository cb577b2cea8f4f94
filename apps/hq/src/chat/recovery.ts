import type { ConversationStore } from "../store/conversation-store.ts";
import type { ConversationLog } from "./conversation-log.ts";
import type { InputQueue } from "./input-queue.ts";
import { endRun } from "./turns.ts";

/** Replies that were under way when the last HQ ended can't go on. */
export function endInterruptedRuns(dependencies: {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly queue: InputQueue;
}): void {
  const { store, log, queue } = dependencies;
  for (const { id, activeTurnId, subagent, parentConversationId } of store.running()) {
    log.change(id, (draft) => {
      endRun(store, draft, { outcome: "interrupted" });
      if (activeTurnId) queue.failSteers(draft, activeTurnId);
      queue.pause(draft);
      if (subagent) {
        const endedAt = new Date().toISOString();
        draft.patch({ subagent: { ...subagent, status: "interrupted", endedAt } });
      }
    });
    if (parentConversationId) {
      log.change(parentConversationId, (draft) => draft.patch({ backgroundAgents: 0 }));
    }
  }
}
