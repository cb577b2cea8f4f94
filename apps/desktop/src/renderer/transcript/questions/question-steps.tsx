import { Check } from "lucide-react";
import type { QuestionCardQuestion } from "../../chat-state/question-card.ts";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { EMPTY_DRAFT, isAnswered, type QuestionDraft } from "./question-drafts.ts";

interface QuestionStepsProps {
  questions: readonly QuestionCardQuestion[];
  drafts: readonly QuestionDraft[];
  current: number;
  onSelect: (index: number) => void;
}

/** The way through several questions, or the heading of a single one. */
export function QuestionSteps({ questions, drafts, current, onSelect }: QuestionStepsProps) {
  if (questions.length === 1) {
    return <span className={LABEL_CLASS}>{questions[0]?.header || "Question"}</span>;
  }
  return (
    <div className="flex min-w-0 flex-wrap gap-1">
      {questions.map(({ header }, index) => {
        const label = header || `Q${index + 1}`;
        const answered = isAnswered(drafts[index] ?? EMPTY_DRAFT);
        return (
          <button
            // biome-ignore lint/suspicious/noArrayIndexKey: two questions may have the same heading
            key={index}
            type="button"
            aria-current={index === current ? "step" : undefined}
            aria-label={answered ? `${label}, answered` : undefined}
            onClick={() => onSelect(index)}
            className="flex min-h-6 items-center gap-1 rounded-card px-2.5 text-left text-ink-muted text-small hover:bg-hover aria-[current]:bg-accent-soft aria-[current]:text-ink"
          >
            {answered && <Check className="size-3 shrink-0 text-good" aria-hidden="true" />}
            {label}
          </button>
        );
      })}
    </div>
  );
}
