// @vitest-environment happy-dom
import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { ConversationMessage } from "../../../shared/conversations.ts";
import {
  parseQuestionCardInput,
  type QuestionCardState,
  SKIP_QUESTIONS_TEXT,
} from "../../chat-state/question-card.ts";
import { storedRun } from "../../chat-state/testing/fixtures.ts";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { QuestionBlock } from "./plain-question.tsx";
import { QuestionCard } from "./question-card.tsx";
import { findQuestionCard, PENDING, questionCardStates } from "./question-card-states.ts";

afterEach(cleanup);

const input = {
  questions: [
    {
      question: "Which database?",
      header: "Database",
      options: [{ label: "SQLite" }, { label: "PostgreSQL", recommended: true }],
    },
    {
      question: "Where?",
      multiSelect: true,
      options: [{ label: "Here" }, { label: "There\u{e0021}" }],
    },
  ],
};

test("questions are answered one at a time and sent in the order of their options", () => {
  const onSubmit = vi.fn();
  const cardIn = (state: QuestionCardState) => (
    <QuestionCard
      conversation="c1"
      toolCallId="a"
      questions={parseQuestionCardInput(input) ?? []}
      state={state}
      disabled={false}
      onSubmit={onSubmit}
      onSkip={() => {}}
    />
  );
  const card = cardIn(PENDING);
  const { unmount } = render(card, { wrapper: TooltipProvider });
  const pick = (role: string, name: string) => fireEvent.click(screen.getByRole(role, { name }));
  const write = (value: string) =>
    fireEvent.change(screen.getByLabelText("Your answer"), { target: { value } });

  // Blanks are no answer, and the words stay while another option is tried.
  pick("radio", "Other");
  write(" ");
  expect(screen.queryByRole("button", { name: "Database, answered" })).toBeNull();
  write("A file");
  pick("radio", "SQLite");
  // Not on one of its options: the same key once more would pick that.
  expect(document.activeElement).toBe(screen.getByText("Where?"));
  // Nobody agrees to what can't be seen.
  pick("checkbox", "There[hidden character]");
  pick("checkbox", "Here");
  pick("button", "Database, answered");
  pick("radio", "Other");
  const answer = () => screen.getByLabelText<HTMLInputElement>("Your answer");
  expect(document.activeElement).toBe(answer());

  // Whoever comes back to the chat may be writing in its message box by now.
  unmount();
  const { rerender } = render(card, { wrapper: TooltipProvider });
  expect(answer().value).toBe("A file");
  expect(document.activeElement).toBe(document.body);

  pick("button", "Submit");
  expect(onSubmit).toHaveBeenCalledWith([
    { question: "Which database?", selected: [], other: "A file" },
    { question: "Where?", selected: ["Here", "There\u{e0021}"] },
  ]);

  // Somebody else was faster.
  rerender(cardIn({ kind: "superseded", reason: "replied" }));
  screen.getByText("Your own answer was not sent: “A file”");
});

test("an answer can be written on while none can be sent", () => {
  const onAnswer = vi.fn();
  const question = { conversation: "c1", id: "q", question: "Who?", options: [] } as const;
  const block = (onAnswer?: (answer: string) => void) => (
    <QuestionBlock
      {...question}
      attempt={undefined}
      isOpen
      isAnswered={false}
      onAnswer={onAnswer}
    />
  );
  const { rerender } = render(block());
  const field = screen.getByRole<HTMLInputElement>("textbox");
  fireEvent.change(field, { target: { value: "Ada" } });
  expect(field.disabled).toBe(false);
  fireEvent.submit(field);
  rerender(block(onAnswer));
  fireEvent.submit(field);
  expect(onAnswer.mock.calls).toEqual([["Ada"]]);

  // Whoever comes back to the chat is told nothing of an answer that was taken.
  const over = { attempt: undefined, isOpen: false, isAnswered: true, onAnswer: undefined };
  rerender(<QuestionBlock {...question} {...over} />);
  expect(screen.queryByText(/You had written/)).toBeNull();

  // Nor where the reply was stopped before the agent went on.
  rerender(block(onAnswer));
  fireEvent.change(screen.getByRole("textbox"), { target: { value: "Bea" } });
  fireEvent.submit(screen.getByRole("textbox"));
  const attempt = { runId: "r1", questionId: "q", answer: "Bea", state: "ended" } as const;
  for (const known of [attempt, undefined]) {
    rerender(<QuestionBlock {...question} {...over} attempt={known} isAnswered={false} />);
  }
  expect(screen.queryByText(/You had written/)).toBeNull();
});

test("an answer that was sent waits only until the agent goes on", () => {
  const attempt = { runId: "r1", questionId: "q", answer: "Ada" };
  const block = (isOpen: boolean, state: "pending" | "rejected" = "pending") => (
    <QuestionBlock
      conversation="c1"
      id="q"
      question="Who?"
      options={[]}
      attempt={{ ...attempt, state }}
      isOpen={isOpen}
      isAnswered={!isOpen}
      onAnswer={undefined}
    />
  );
  const { rerender } = render(block(true));
  screen.getByText(/waiting for response$/);
  rerender(block(false));
  expect(screen.queryByText(/waiting/)).toBeNull();
  rerender(block(false, "rejected"));
  screen.getByText("This question was already answered. You had written: “Ada”");
});

const [question, reply] = storedRun("r1", 1);
const ask = (...ids: string[]): ConversationMessage => ({
  ...reply,
  content: {
    type: "assistant",
    events: ids.map((id) => ({ type: "tool_use_start", id, name: "ask_user_question", input })),
  },
});
const say = (text: string, changes: Partial<ConversationMessage> = {}): ConversationMessage => ({
  ...question,
  content: { type: "user", text },
  ...changes,
});
const answers = [{ question: "Which database?", selected: ["SQLite"] }];
const answer = say("", {
  content: { type: "user", text: "SQLite", questionAnswers: { toolCallId: "a", answers } },
});

test.each<[string, ConversationMessage[], object, object]>([
  ["nobody answered", [], PENDING, PENDING],
  ["a routine wrote", [say("Go", { origin: "routine" })], PENDING, PENDING],
  [
    "one card was answered",
    [say("Go", { origin: "wake" }), answer, say("More")],
    { kind: "answered", answers },
    { kind: "superseded", reason: "replied" },
  ],
  [
    "the questions were skipped",
    [say(SKIP_QUESTIONS_TEXT), answer],
    { kind: "superseded", reason: "skipped" },
    { kind: "superseded", reason: "skipped" },
  ],
])("the cards of a reply when %s", (_, later, first, second) => {
  const messages = [question, ask("a", "b"), ...later];
  const { stateFor } = questionCardStates(messages);
  expect([stateFor("a"), stateFor("b"), stateFor("c")]).toEqual([first, second, PENDING]);
  expect(findQuestionCard(messages, "a")).toMatchObject({ state: first });
  expect(findQuestionCard(messages, "c")).toBeNull();
});
