import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { textOf } from "../../../shared/records.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestReply, type Reply } from "../../chat-state/projection/replies.ts";
import { type TodoItem, todosIn } from "../../chat-state/tool-input.ts";
import { isTodoWrite } from "../../chat-state/tool-names.ts";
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
      const { running, saved } = todoListsIn(content.events);
      const isRunning = status === "streaming" && runId === projection.conversation.activeTurnId;
      return isRunning && running?.todos.length ? running : saved;
    };
    const reply = newestReply(projection, (reply) => listIn(reply) !== null);
    return reply ? listIn(reply) : null;
  },
);

const todoListsIn = memoByIdentity((events: readonly MobileAgentEvent[]) => {
  const results = events.filter(({ type }) => type === "tool_result");
  const hasFailed = new Map(results.map(({ id, isError }) => [id, isError === true]));
  const calls = events.filter(
    (event) =>
      event.type === "tool_use_start" && isTodoWrite(textOf(event.name)) && listOf(event) !== null,
  );
  const last = calls.at(-1);
  const saved = calls.findLast(({ id }) => hasFailed.get(id) === false);
  return {
    running: last && !hasFailed.has(last.id) ? listOf(last) : null,
    saved: saved ? listOf(saved) : null,
  };
});

const listOf = memoByIdentity(({ id, input }: MobileAgentEvent): TodoList | null => {
  const todos = todosIn(input);
  return todos && { callId: textOf(id), todos };
});
