import type { QuestionAnswer } from "../../../shared/chat-frames.ts";
import type { QuestionCardQuestion, QuestionCardState } from "../../chat-state/question-card.ts";

/** What the user has chosen for one question so far. */
export interface QuestionDraft {
  /** Places in the question's options. */
  readonly selected: readonly number[];
  readonly otherOn: boolean;
  /** Kept while "Other" is off. */
  readonly otherText: string;
}

export const EMPTY_DRAFT: QuestionDraft = { selected: [], otherOn: false, otherText: "" };

export const isAnswered = ({ selected, otherOn, otherText }: QuestionDraft): boolean =>
  selected.length > 0 || (otherOn && otherText.trim() !== "");

export function withOption(
  draft: QuestionDraft,
  option: number,
  multiSelect: boolean,
): QuestionDraft {
  if (!multiSelect) return { ...draft, selected: [option], otherOn: false };
  const selected = draft.selected.includes(option)
    ? draft.selected.filter((other) => other !== option)
    : [...draft.selected, option];
  return { ...draft, selected };
}

export const withOther = (draft: QuestionDraft, multiSelect: boolean): QuestionDraft =>
  multiSelect ? { ...draft, otherOn: !draft.otherOn } : { ...draft, selected: [], otherOn: true };

/** What was typed for a card that is decided by now, and isn't among its answers. */
export function unsentWords(drafts: readonly QuestionDraft[], state: QuestionCardState): string[] {
  const sent = state.kind === "answered" ? state.answers.map(({ other }) => other) : [];
  const typed = drafts.map(({ otherOn, otherText }) => (otherOn ? otherText.trim() : ""));
  return typed.filter((text) => text !== "" && !sent.includes(text));
}

/** The next question without an answer, from the current one onwards and around; or the current one. */
export function nextOpenQuestion(drafts: readonly QuestionDraft[], current: number): number {
  const order = drafts.map((_, step) => (current + 1 + step) % drafts.length).slice(0, -1);
  return order.find((index) => !isAnswered(drafts[index] ?? EMPTY_DRAFT)) ?? current;
}

/** The answers in the order of questions and options, whatever the order of picking. */
export const buildAnswers = (
  questions: readonly QuestionCardQuestion[],
  drafts: readonly QuestionDraft[],
): QuestionAnswer[] =>
  questions.map(({ question, options }, index) => {
    const { selected, otherOn, otherText } = drafts[index] ?? EMPTY_DRAFT;
    const other = otherOn ? otherText.trim() : "";
    return {
      question,
      selected: options.filter((_, place) => selected.includes(place)).map(({ label }) => label),
      ...(other && { other }),
    };
  });
