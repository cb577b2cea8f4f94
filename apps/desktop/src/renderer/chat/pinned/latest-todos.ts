import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { parseTodos, type TodoItem } from "../../chat-state/tool-input.ts";
import { isTodoWrite } from "../../chat-state/tool-names.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import { textOf } from "../../transcript/reply/reply-part.ts";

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
      const { saved, pending } = listsIn(reply.events);
      const isRunning = reply.status === "streaming" && reply.runId === conversation.activeTurnId;
      if (isRunning && pending?.todos.length) return pending;
      if (saved) return saved;
    }
    return null;
  },
);

const listsIn = memoByIdentity((events: readonly MobileAgentEvent[]) => {
  const open = new Map<unknown, TodoList | null>();
  let saved: TodoList | null = null;
  let latestId: unknown;
  for (const event of events) {
    if (event.type === "tool_use_start" && isTodoWrite(textOf(event.name))) {
      open.set(event.id, listOf(event));
      latestId = event.id;
    } else if (event.type === "tool_result") {
      if (event.isError !== true) saved = open.get(event.id) ?? saved;
      open.delete(event.id);
    }
  }
  return { saved, pending: open.get(latestId) };
});

const listOf = memoByIdentity(({ id, input }: MobileAgentEvent): TodoList | null => {
  const todos = parseTodos(JSON.stringify(input ?? null));
  return todos && { callId: textOf(id), todos };
});
