import { MessageCircleQuestionMark, X } from "lucide-react";
import { useEffect, useId, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { QuestionAnswer } from "../../../shared/chat-frames.ts";
import { visibleText } from "../../../shared/visible-text.ts";
import { type ConversationKey, draftOwner } from "../../chat-state/conversation-keys.ts";
import {
  answerLine,
  QUESTION_OTHER_MAX,
  type QuestionCardQuestion,
  type QuestionCardState,
} from "../../chat-state/question-card.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { Button } from "../../ui/button.tsx";
import { inputClass } from "../../ui/field.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { OptionRow } from "./option-row.tsx";
import {
  buildAnswers,
  EMPTY_DRAFT,
  isAnswered,
  nextOpenQuestion,
  type QuestionDraft,
  unsentWords,
  withOption,
  withOther,
} from "./question-drafts.ts";
import { QuestionSteps } from "./question-steps.tsx";

interface QuestionCardProps {
  conversation: ConversationKey;
  toolCallId: string;
  questions: readonly QuestionCardQuestion[];
  state: QuestionCardState;
  disabled: boolean;
  onSubmit: (answers: readonly QuestionAnswer[]) => void;
  onSkip: () => void;
}

/** Questions of an agent, one at a time; once the user has answered or moved on, what was said. */
export function QuestionCard({
  conversation,
  toolCallId,
  questions,
  state,
  disabled,
  onSubmit,
  onSkip,
}: QuestionCardProps) {
  const {
    value: drafts,
    write: setDrafts,
    letGo,
  } = useDraft<readonly QuestionDraft[]>(
    draftOwner(conversation),
    `questions ${toolCallId}`,
    questions.map(() => EMPTY_DRAFT),
  );
  // Until the HQ has taken the answers they only look as if they were sent.
  const isSending = useChatStore(({ localTurnIds }) => conversation in localTurnIds);
  /** What was typed when somebody else answered first: it stays to be copied. */
  const [unsent, setUnsent] = useState<readonly string[]>([]);
  useEffect(() => {
    if (state.kind === "pending" || isSending) return;
    const left = unsentWords(drafts, state);
    if (left.length > 0) setUnsent(left);
    letGo();
  });
  const [current, setCurrent] = useState(0);
  const questionId = useId();
  const text = useRef<HTMLParagraphElement>(null);
  const otherText = useRef<HTMLInputElement>(null);

  if (state.kind !== "pending") {
    return (
      <>
        {state.kind === "answered" ? (
          <Answers answers={state.answers} />
        ) : (
          <p className="text-ink-faint text-small italic">
            {state.reason === "skipped" ? "Skipped" : "Replied in chat"}
          </p>
        )}
        {unsent.length > 0 && (
          <p className="wrap-anywhere text-ink-muted text-small">
            Your own answer was not sent: “{unsent.join("”, “")}”
          </p>
        )}
      </>
    );
  }

  const question = questions[current];
  const draft = drafts[current] ?? EMPTY_DRAFT;
  if (!question) return null;
  const { multiSelect } = question;
  const kind = multiSelect ? "checkbox" : "radio";

  const change = (next: QuestionDraft) => {
    const changed = drafts.with(current, next);
    setDrafts(changed);
    return changed;
  };
  const pick = (option: number) => {
    const changed = change(withOption(draft, option, multiSelect));
    const next = nextOpenQuestion(changed, current);
    if (multiSelect || next === current) return;
    flushSync(() => setCurrent(next));
    // On an option of the next question, the same key once more would answer that too.
    text.current?.focus();
  };
  const pickOther = () => {
    flushSync(() => change(withOther(draft, multiSelect)));
    otherText.current?.focus();
  };

  return (
    <section className="rounded-card bg-panel p-3.5 ring-1 ring-line-strong ring-inset">
      <header className="flex items-center gap-2">
        <MessageCircleQuestionMark className="size-4 shrink-0 text-accent" aria-hidden="true" />
        <QuestionSteps
          questions={questions}
          drafts={drafts}
          current={current}
          onSelect={setCurrent}
        />
        <IconButton
          label="Skip questions"
          size="small"
          disabled={disabled}
          onClick={onSkip}
          className="ml-auto"
        >
          <X />
        </IconButton>
      </header>

      {/* Its options stand on the side where the question begins. */}
      <div dir="auto">
        <p ref={text} id={questionId} tabIndex={-1} className="mt-2 font-medium text-body">
          {visibleText(question.question)}
        </p>
        {multiSelect && <p className="text-ink-faint text-small">Select all that apply</p>}

        {/* biome-ignore lint/a11y/useAriaPropsSupportedByRole: both roles take a name */}
        <div
          // A screen reader wouldn't notice that an option is a check box now.
          key={current}
          role={multiSelect ? "group" : "radiogroup"}
          aria-labelledby={questionId}
          className="-mx-2 mt-1.5 flex flex-col gap-0.5"
        >
          {question.options.map((option, index) => (
            <OptionRow
              // biome-ignore lint/suspicious/noArrayIndexKey: two options may read the same
              key={index}
              kind={kind}
              {...option}
              checked={draft.selected.includes(index)}
              disabled={disabled}
              onPick={() => pick(index)}
            />
          ))}
          <OptionRow
            kind={kind}
            label="Other"
            checked={draft.otherOn}
            disabled={disabled}
            onPick={pickOther}
          />
          {draft.otherOn && (
            <div className="px-2 pt-1">
              <input
                ref={otherText}
                aria-label="Your answer"
                dir="auto"
                autoComplete="off"
                placeholder="Type your answer"
                maxLength={QUESTION_OTHER_MAX}
                value={draft.otherText}
                onChange={({ target }) => change({ ...draft, otherText: target.value })}
                className={`${inputClass} h-9`}
              />
            </div>
          )}
        </div>
      </div>

      <footer className="mt-3 flex justify-end">
        <Button
          look="primary"
          disabled={disabled || !drafts.every(isAnswered)}
          onClick={() => onSubmit(buildAnswers(questions, drafts))}
        >
          Submit
        </Button>
      </footer>
    </section>
  );
}

const Answers = ({ answers }: { answers: readonly QuestionAnswer[] }) => (
  <dl className="space-y-2 rounded-card bg-panel px-3.5 py-3 ring-1 ring-line ring-inset">
    {answers.map((answer, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: two questions may read the same
      <div key={index} dir="auto">
        <dt className="text-ink-muted text-small">{answer.question}</dt>
        <dd>
          <span aria-hidden="true" className="inline-block text-accent rtl:-scale-x-100">
            →
          </span>{" "}
          <bdi>{answerLine(answer)}</bdi>
        </dd>
      </div>
    ))}
  </dl>
);
