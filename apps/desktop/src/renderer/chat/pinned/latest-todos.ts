import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { textOf } from "../../../shared/records.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestReply, type Reply } from "../../chat-state/projection/replies.ts";
import { type TodoItem, todosIn } from "../../chat-state/tool-input.ts";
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
  (projection: ConversationProjection): TodoList | null => {
    const listIn = ({ content, status, runId }: Reply) => {
      const { open, latestId, saved } = todoCallsIn(content.events);
      const pending = open.get(latestId);
      const isRunning = status === "streaming" && runId === projection.conversation.activeTurnId;
      return isRunning && pending?.todos.length ? pending : saved;
    };
    const reply = newestReply(projection, (reply) => listIn(reply) !== null);
    return reply ? listIn(reply) : null;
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
  const todos = todosIn(input);
  return todos && { callId: textOf(id), todos };
});
