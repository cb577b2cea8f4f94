import { MessageCircleQuestionMark } from "lucide-react";
import { type FormEvent, useEffect, useId } from "react";
import { visibleText } from "../../../shared/visible-text.ts";
import type { AnswerAttempt } from "../../chat-state/chat-store/state.ts";
import { type ConversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { useSpoken } from "../../lib/say.ts";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { inputClass } from "../../ui/field.tsx";
import { NoticeBox } from "../../ui/notice.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";

interface PlainQuestionProps {
  conversation: ConversationKey;
  id: string;
  question: string;
  options: readonly string[];
  attempt: AnswerAttempt | undefined;
  /** The agent waits for the answer. */
  isOpen: boolean;
  /** It went on with one, which may have come from another device. */
  isAnswered: boolean;
  /** Absent while none can be sent. */
  onAnswer: ((answer: string) => void) | undefined;
}

/** A question that an agent asks in the middle of its step; the answer goes straight back to it. */
export function QuestionBlock({
  conversation,
  id,
  question,
  options,
  attempt,
  isOpen,
  isAnswered,
  onAnswer,
}: PlainQuestionProps) {
  const owner = draftOwner(conversation);
  const { value: text, write, letGo } = useDraft(owner, `question ${id}`, "");
  /** Whoever leaves the chat before the agent goes on finds no attempt there any more. */
  const sent = useDraft(owner, `answer ${id}`, "");
  const questionId = useId();
  const rejected = attempt?.state === "rejected" ? attempt.answer : null;
  const failure = `Answer was not delivered: ${rejected}`;
  useSpoken(isOpen && rejected !== null ? failure : null);
  const isOver = isAnswered || attempt?.state === "ended";
  const isTaken = isOver && rejected === null && text.trim() === sent.value;
  useEffect(() => {
    if (isTaken) letGo();
    if (isTaken || rejected !== null) sent.letGo();
  });
  const answer = (words: string) => {
    onAnswer?.(words);
    sent.write(words);
  };

  if (attempt && attempt.state !== "rejected") {
    return (
      <div className={CARD}>
        <p className={LABEL_CLASS}>Question</p>
        <p dir="auto" className="text-ink-muted text-small">
          {visibleText(question)}
        </p>
        <p dir="auto">{attempt.answer}</p>
        {(attempt.state === "ended" || isOpen) && (
          <p className="text-ink-faint text-small">
            {attempt.state === "ended" ? "Interaction ended" : "Answer sent — waiting for response"}
          </p>
        )}
      </div>
    );
  }

  // Answered on another computer, or over: dead controls would tell of an answer that nobody gave.
  if (!isOpen) {
    const unsent = rejected ?? (isTaken ? "" : text);
    return (
      <div className={CARD}>
        <p className={LABEL_CLASS}>Question</p>
        <p dir="auto">{visibleText(question)}</p>
        {unsent && (
          <p className="wrap-anywhere text-ink-muted text-small">
            {isAnswered && "This question was already answered. "}You had written: “{unsent}”
          </p>
        )}
      </div>
    );
  }

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (onAnswer && text.trim()) answer(text.trim());
  };

  return (
    <fieldset aria-labelledby={questionId} dir="auto" className={cx(CARD, "min-w-0")}>
      <p id={questionId} className="flex gap-2 font-medium text-body">
        <MessageCircleQuestionMark
          className="mt-1 size-4 shrink-0 text-accent"
          aria-hidden="true"
        />
        {visibleText(question)}
      </p>
      {rejected !== null && (
        <div dir="ltr">
          <NoticeBox
            tone="bad"
            action={
              <Button
                size="small"
                aria-label={`Retry answer: ${rejected}`}
                disabled={!onAnswer}
                onClick={() => answer(rejected)}
              >
                Retry
              </Button>
            }
          >
            {failure}
          </NoticeBox>
        </div>
      )}
      {options.length > 0 ? (
        <div className="flex flex-wrap gap-2">
          {options.map((option) => (
            <Button
              key={option}
              wraps
              dir="auto"
              disabled={!onAnswer}
              onClick={() => onAnswer?.(option)}
              className="shrink! text-start"
            >
              {visibleText(option)}
            </Button>
          ))}
        </div>
      ) : (
        <form onSubmit={submit} className="flex gap-2">
          <input
            aria-label="Your answer"
            dir="auto"
            autoComplete="off"
            placeholder="Type your answer…"
            value={text}
            onChange={({ target }) => write(target.value)}
            className={`${inputClass} h-8`}
          />
          <Button type="submit" look="primary" disabled={!onAnswer || !text.trim()}>
            Reply
          </Button>
        </form>
      )}
    </fieldset>
  );
}

const CARD = "space-y-2 rounded-card bg-panel p-3.5 ring-1 ring-line-strong ring-inset";
