import type { LessonBook } from "../../../shared/agents.ts";
import { useWrite } from "../../asking/use-write.ts";
import { settle } from "../../hq-state/settle.ts";
import { api } from "../../lib/api.ts";
import { bringIntoViewOnceRead } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";

interface LessonsProps {
  agentId: string;
  /** The skill's. */
  name: string;
  book: LessonBook;
  onChange: (book: LessonBook) => void;
}

export function Lessons({ agentId, name, book, onChange }: LessonsProps) {
  // One at a time: each answer is the whole book, and a late one would bring a lesson back.
  const { busy, failure: error, run } = useWrite([`A lesson of ${name}`, "retired"]);
  const retire = (id: string) =>
    run(async () => {
      const left = await settle(
        () => api.skillsRetireLesson(agentId, name, id),
        async () => {
          const now = await api.skillsLessons(agentId, name);
          return now?.bullets.every((lesson) => lesson.id !== id) && now;
        },
      );
      onChange(left);
    });

  return (
    <>
      <ul
        ref={bringIntoViewOnceRead}
        aria-label="Lessons"
        className="flex scroll-mt-24 scroll-mb-12 flex-col gap-1"
      >
        {book.bullets.map(({ id, text, helpful, harmful }) => (
          <li key={id} className="flex items-baseline gap-3">
            <p data-selectable className="wrap-anywhere flex-1">
              {text}
            </p>
            <span
              title="Times judged helpful / harmful"
              className="text-ink-faint text-small tabular-nums"
            >
              {helpful}↑ {harmful}↓
            </span>
            <Button
              look="quiet"
              size="small"
              title="Retire this lesson"
              disabled={busy}
              onClick={() => retire(id)}
            >
              Retire
            </Button>
          </li>
        ))}
      </ul>
      <FailureNotice>{error}</FailureNotice>
    </>
  );
}
