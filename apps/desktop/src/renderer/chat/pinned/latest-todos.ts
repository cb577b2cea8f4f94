import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { textOf } from "../../../shared/records.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { parseTodos, type TodoItem } from "../../chat-state/tool-input.ts";
import { isTodoWrite } from "../../chat-state/tool-names.ts";
import { reduceGrowing } from "../../lib/growing-lists.ts";
import { memoByIdentity } from "../../lib/memo.ts";

export interface TodoList {
  /** The call that wrote it. */
  readonly callId: string;
  readonly todos: readonly TodoItem[];
}

/** The list of the last to-do call that succeeded, or of the one that is running now. */
export const extractLatestTodos = memoByIdentity(
  ({ timeline, liveSegments, conversation }: ConversationProjection): TodoList | null => {
    for (let index = timeline.length - 1; index >= 0; index -= 1) {
      const entry = timeline[index];
      const reply =
        entry?.kind === "assistant_segment" && liveSegments.get(entry.assistantMessageId);
      if (!reply) continue;
      const { open, latestId, saved } = todoCallsIn(reply.events);
      const pending = open.get(latestId);
      const isRunning = reply.status === "streaming" && reply.runId === conversation.activeTurnId;
      if (isRunning && pending?.todos.length) return pending;
      if (saved) return saved;
    }
    return null;
  },
);

interface TodoCalls {
  /** Those without a result yet. */
  readonly open: ReadonlyMap<unknown, TodoList | null>;
  readonly latestId: unknown;
  readonly saved: TodoList | null;
}

const todoCallsIn = reduceGrowing<MobileAgentEvent, TodoCalls>(
  (calls, event) => {
    const { open, saved } = calls;
    const { type, id } = event;
    if (type === "tool_use_start" && isTodoWrite(textOf(event.name))) {
      return { saved, open: new Map(open).set(id, listOf(event)), latestId: id };
    }
    if (type !== "tool_result" || !open.has(id)) return calls;
    const written = event.isError === true ? null : open.get(id);
    const others = new Map([...open].filter(([other]) => other !== id));
    return { ...calls, open: others, saved: written ?? saved };
  },
  { open: new Map(), latestId: undefined, saved: null },
);

const listOf = memoByIdentity(({ id, input }: MobileAgentEvent): TodoList | null => {
  const todos = parseTodos(JSON.stringify(input ?? null));
  return todos && { callId: textOf(id), todos };
});
