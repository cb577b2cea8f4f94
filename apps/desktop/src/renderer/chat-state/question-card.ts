import type {
  MessageOrigin,
  QuestionAnswer,
  QuestionCardAnswers,
} from "../../shared/chat-frames.ts";
import { isRecord, textOf } from "../../shared/records.ts";

/** The tool whose call becomes a question card. */
export const ASK_USER_QUESTION_TOOL = "ask_user_question";
export const SKIP_QUESTIONS_TEXT = "Skipped your questions.";
/** The longest answer in the user's own words. */
export const QUESTION_OTHER_MAX = 2000;

export interface QuestionCardQuestion {
  readonly question: string;
  readonly header: string;
  readonly multiSelect: boolean;
  /** Recommended ones first. */
  readonly options: readonly QuestionCardOption[];
}

export interface QuestionCardOption {
  readonly label: string;
  readonly description: string;
  readonly recommended?: true;
}

export type QuestionCardState =
  | { readonly kind: "pending" }
  | { readonly kind: "answered"; readonly answers: readonly QuestionAnswer[] }
  | { readonly kind: "superseded"; readonly reason: "skipped" | "replied" };

/** The questions of a call, or null when it has to be drawn as an ordinary tool line. */
export function parseQuestionCardInput(input: unknown): QuestionCardQuestion[] | null {
  return isRecord(input) ? parseList(input.questions, 1, 4, parseQuestion) : null;
}

function parseQuestion(value: unknown): QuestionCardQuestion | null {
  if (!isRecord(value) || typeof value.question !== "string") return null;
  const options = parseList(value.options, 2, 4, parseOption);
  return (
    options && {
      question: value.question,
      header: textOf(value.header),
      multiSelect: value.multiSelect === true,
      options: options.toSorted((a, b) => Number(!a.recommended) - Number(!b.recommended)),
    }
  );
}

function parseOption(value: unknown): QuestionCardOption | null {
  if (!isRecord(value) || typeof value.label !== "string") return null;
  return {
    label: value.label,
    description: textOf(value.description),
    ...(value.recommended === true && { recommended: true }),
  };
}

function parseList<T>(
  value: unknown,
  min: number,
  max: number,
  parse: (entry: unknown) => T | null,
): T[] | null {
  if (!Array.isArray(value) || value.length < min || value.length > max) return null;
  const entries = value.map(parse);
  return entries.every((entry) => entry !== null) ? entries : null;
}

/** The answers as the message that the user's own bubble shows. */
export const formatQuestionAnswersText = (answers: readonly QuestionAnswer[]): string =>
  answers.map((answer) => `${answer.question}\n→ ${answerLine(answer)}`).join("\n\n");

export const answerLine = ({ selected, other = "" }: QuestionAnswer): string =>
  [selected.join(", "), other.trim()].filter(Boolean).join("; ");

/** A user message after the one that asked. */
export interface LaterUserRow {
  readonly text: string;
  readonly origin?: MessageOrigin;
  readonly questionAnswers?: QuestionCardAnswers;
}

/** The user's next message decides a card; what agents and routines send doesn't. */
export function deriveQuestionCardState(
  toolCallId: string,
  later: readonly LaterUserRow[],
): QuestionCardState {
  const reply = later.find(({ origin = "user" }) => origin === "user");
  if (!reply) return { kind: "pending" };
  if (reply.questionAnswers?.toolCallId === toolCallId) {
    return { kind: "answered", answers: reply.questionAnswers.answers };
  }
  const reason = reply.text === SKIP_QUESTIONS_TEXT ? "skipped" : "replied";
  return { kind: "superseded", reason };
}
