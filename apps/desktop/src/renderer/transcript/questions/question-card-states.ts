import type { MobileAgentEvent, QuestionAnswer } from "../../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../../shared/conversations.ts";
import { isRecord, textOf } from "../../../shared/records.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import {
  ASK_USER_QUESTION_TOOL,
  deriveQuestionCardState,
  type LaterUserRow,
  parseQuestionCardInput,
  type QuestionCardQuestion,
  type QuestionCardState,
} from "../../chat-state/question-card.ts";
import { reduceGrowing } from "../../lib/growing-lists.ts";

/** What a surface lets its question cards do. */
export interface QuestionCardControls {
  stateFor(toolCallId: string): QuestionCardState;
  readonly interactive: boolean;
  submit(toolCallId: string, answers: readonly QuestionAnswer[]): void;
  /** Skips every card that waits. */
  skip(): void;
}

/** What a card reads of a message. */
type QuestionRow = Pick<ConversationMessage, "role" | "origin" | "content">;

export const PENDING: QuestionCardState = { kind: "pending" };

/** What has become of each question card of a conversation, from its messages in their order. */
export function questionCardStates(
  messages: readonly QuestionRow[],
): Pick<QuestionCardControls, "stateFor"> {
  const states = new Map<string, QuestionCardState>();
  messages.forEach(({ content }, index) => {
    const calls = content.type === "assistant" ? questionCallsIn(content.events) : [];
    const later = calls.length > 0 ? laterUserRows(messages, index + 1) : [];
    for (const id of calls) states.set(id, deriveQuestionCardState(id, later));
  });
  return { stateFor: (toolCallId) => states.get(toolCallId) ?? PENDING };
}

/** One card by itself, for a place that shows no conversation around it. */
export function findQuestionCard(
  messages: readonly QuestionRow[],
  toolCallId: string,
): { questions: readonly QuestionCardQuestion[]; state: QuestionCardState } | null {
  const call = messages
    .flatMap(({ content }) => (content.type === "assistant" ? content.events : []))
    .find(({ type, id }) => type === "tool_use_start" && id === toolCallId);
  const questions =
    call?.name === ASK_USER_QUESTION_TOOL ? parseQuestionCardInput(call.input) : null;
  return questions && { questions, state: questionCardStates(messages).stateFor(toolCallId) };
}

/** Why answers could not be sent. */
export function questionCardSendErrorMessage(failure: unknown): string {
  const { error } = isRecord(failure) ? failure : {};
  return textOf(error) || ipcErrorMessage(failure, "") || "Unable to send your answers.";
}

/** The states are read again for every word of a reply, and most replies have long been finished. */
const questionCallsIn = reduceGrowing<MobileAgentEvent, readonly string[]>(
  (calls, { type, name, id }) =>
    type === "tool_use_start" && name === ASK_USER_QUESTION_TOOL && typeof id === "string"
      ? [...calls, id]
      : calls,
  [],
);

const laterUserRows = (messages: readonly QuestionRow[], from: number): LaterUserRow[] =>
  messages
    .slice(from)
    .flatMap(({ role, origin, content }) =>
      role === "user" && content.type === "user" ? { ...content, origin } : [],
    );
