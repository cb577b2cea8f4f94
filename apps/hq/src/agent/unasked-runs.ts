import { randomUUID } from "node:crypto";
import type { ConversationLog } from "../chat/conversation-log.ts";
import { beginRun, type RunEnd, type Turn } from "../chat/turns.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { Runner } from "./runner.ts";
import type { Step } from "./steps.ts";

/**
 * Starts a run that no client asked for, with these steps or else the script's. Gives its end, or
 * null when the conversation is busy, archived or gone.
 */
export type StartRun = (
  conversationId: string,
  turn: Omit<Turn, "runId" | "news">,
  steps?: readonly Step[],
) => Promise<RunEnd> | null;

export function createUnaskedRuns(dependencies: {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly runner: Runner;
}): StartRun {
  const { store, log, runner } = dependencies;
  return (conversationId, given, steps) => {
    const status = store.summary(conversationId)?.status;
    if (status !== "idle" && status !== "interrupted") return null;
    const turn = { ...given, runId: randomUUID(), news: { origin: given.origin ?? "user" } };
    log.change(conversationId, (draft) => beginRun(draft, turn));
    return runner.start(conversationId, turn, { steps });
  };
}
