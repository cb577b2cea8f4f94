import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import type {
  MobileAgentEvent,
  SubagentProgressFrame,
} from "@orvanta/desktop/shared/chat-frames.ts";
import type {
  HqConversationSummary,
  SubagentEntry,
} from "@orvanta/desktop/shared/conversations.ts";
import type { ConversationLog } from "../chat/conversation-log.ts";
import { newConversation } from "../chat/conversations.ts";
import type { InputQueue } from "../chat/input-queue.ts";
import { beginRun, type RunEnd, type Turn } from "../chat/turns.ts";
import { conflict, notFound } from "../failure.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { Run, RunWatcher } from "./run.ts";
import type { Runner } from "./runner.ts";
import type { SubagentTask } from "./steps.ts";
import { createUnaskedRuns } from "./unasked-runs.ts";

const BUSY_CHAT_POLL_MS = 100;

/** What a sub-agent's conversation remembers about its task. */
type TaskRecord = Omit<SubagentEntry, "id">;

export type Subagents = ReturnType<typeof createSubagents>;

/** Each sub-agent works in a conversation of its own, whose id is also the sub-agent's. */
export function createSubagents(dependencies: {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly queue: InputQueue;
  readonly runner: Runner;
  readonly onChanged: (agentId: string) => void;
}) {
  const { store, log, queue, runner, onChanged } = dependencies;
  const startRun = createUnaskedRuns(dependencies);

  const find = (id: string) => {
    const summary = store.summary(id);
    if (!summary?.subagent) throw notFound("The sub-agent");
    return { summary, task: taskOf(summary) };
  };

  const note = (id: string, fields: Partial<TaskRecord>): TaskRecord => {
    const task = log.change(id, (draft) => {
      const changed = { ...taskOf(draft.summary), ...fields };
      draft.patch({ subagent: { ...changed } });
      return changed;
    });
    onChanged(find(id).summary.agentId);
    return task;
  };

  const watcherOf = (parent: Run, id: string): RunWatcher => {
    const tell = (fields: Partial<SubagentProgressFrame["event"]>) => {
      const { toolCallCount, startedAt } = find(id).task;
      const elapsedMs = Date.now() - Date.parse(startedAt);
      const { runId, conversationId } = parent;
      log.tell({
        type: "subagent_progress",
        id: runId,
        conversationId,
        runId,
        event: {
          type: "subagent_progress",
          subagentId: id,
          status: "running",
          toolCallCount,
          elapsedMs,
          ...fields,
        },
      });
    };
    return {
      onEvent(event) {
        if (event.type !== "tool_use_start") return;
        note(id, { toolCallCount: find(id).task.toolCallCount + 1 });
        tell({ detail: `Uses ${event.name}` });
      },
      onQuestion(question) {
        note(id, { status: question === null ? "running" : "waiting_input" });
        tell(question === null ? {} : { status: "waiting_input", question });
      },
    };
  };

  /** Counts the sub-agents that work on after the chat's reply, for the chat's row. */
  const noteBackground = (conversationId: string, change: 1 | -1) =>
    log.change(conversationId, (draft) => {
      draft.patch({ backgroundAgents: (draft.summary.backgroundAgents ?? 0) + change });
      draft.announce();
    });

  /** Tells a chat of a background sub-agent's end, as soon as no reply runs there. */
  async function notify(conversationId: string, name: string, event: MobileAgentEvent) {
    const summary = `The sub-agent “${name}” has ended`;
    const turn = { origin: "notification", text: `<summary>${summary}</summary>` } as const;
    while (store.summary(conversationId)?.status === "running") {
      await delay(BUSY_CHAT_POLL_MS, undefined, { ref: false });
    }
    await startRun(conversationId, turn, [{ event }, { say: "I have read its report." }]);
  }

  return {
    /** Gives the task to a new sub-agent and, unless it works in the background, waits for its report. */
    async work(parent: Run, order: SubagentTask): Promise<void> {
      const { steps, report, background = false, model, ...given } = order;
      const { agentId, agentName, kind } = store.summary(parent.conversationId) ?? {};
      if (!agentId || !agentName) throw notFound("The conversation");
      const task: TaskRecord = {
        ...given,
        status: "running",
        toolCallCount: 0,
        startedAt: new Date().toISOString(),
      };
      const child: HqConversationSummary = {
        ...newConversation({ id: agentId, name: agentName }),
        title: task.name,
        kind: "subagent",
        parentConversationId: parent.conversationId,
        parentTurnId: parent.runId,
        subagent: { ...task },
      };
      const turn: Turn = {
        runId: randomUUID(),
        text: task.description,
        origin: "parent",
        originDetail: { kind: "parent", conversationId: parent.conversationId },
        news: { origin: "parent", kind: "subagent" },
      };
      store.insert(child, null);
      log.change(child.id, (draft) => beginRun(draft, turn));

      const card = {
        subagentId: child.id,
        name: task.name,
        subagentType: task.type,
        description: task.description,
      };
      const { startedAt } = task;
      const depth = kind === "subagent" ? 2 : 1;
      const start = { background, depth, startedAt, model };
      parent.emit({ type: "subagent_started", ...card, ...start });
      onChanged(agentId);

      const finishing = runner
        .start(child.id, turn, { steps, watcher: watcherOf(parent, child.id) })
        .then((end): MobileAgentEvent => {
          const status = statusOf(end);
          const result = {
            status,
            endedAt: new Date().toISOString(),
            usage: { inputTokens: 2400, outputTokens: 310 },
            report: status === "done" ? report : undefined,
          };
          const { toolCallCount } = note(child.id, result);
          return { type: "subagent_finished", ...card, ...result, toolCallCount, startedAt };
        });
      if (background) {
        const { conversationId } = parent;
        noteBackground(conversationId, 1);
        finishing
          .then((event) => {
            noteBackground(conversationId, -1);
            return notify(conversationId, task.name, event);
          })
          // Its chat was deleted meanwhile, or the HQ has ended: nobody is left to tell.
          .catch(() => {});
        return;
      }
      const stop = () => runner.stopConversation(child.id);
      parent.stop.signal.addEventListener("abort", stop, { once: true });
      const finished = await finishing;
      parent.stop.signal.removeEventListener("abort", stop);
      parent.emit(finished);
    },

    list: (conversationId: string): SubagentEntry[] =>
      store.children(conversationId).map((child) => ({ id: child.id, ...taskOf(child) })),

    stop(id: string): void {
      find(id);
      if (!runner.stopConversation(id)) throw conflict("This sub-agent has already finished.");
    },

    /** A message answers the sub-agent's question, or waits until it has finished its step. */
    resume(id: string, message: string, requestId: string): void {
      const { summary, task } = find(id);
      if (task.status === "waiting_input" && runner.answerQuestion(id, message)) return;
      if (summary.status !== "running") throw conflict("This sub-agent has already finished.");
      log.change(id, (draft) => {
        const input = { id: requestId, inputId: requestId, text: message };
        queue.enqueue(draft, { ...input, behavior: "followUp" }, "follow_up");
      });
    },
  };
}

const taskOf = (summary: HqConversationSummary): TaskRecord =>
  summary.subagent as unknown as TaskRecord;

function statusOf(end: RunEnd): SubagentEntry["status"] {
  if (!("outcome" in end)) return "failed";
  return end.outcome === "completed" ? "done" : end.outcome;
}
