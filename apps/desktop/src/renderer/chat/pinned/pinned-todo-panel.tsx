import { ChevronUp, X } from "lucide-react";
import { useLayoutEffect, useRef, useState } from "react";
import type { TodoItem } from "../../chat-state/tool-input.ts";
import { TodoItems } from "../../transcript/tools/todo-list.tsx";
import { cx } from "../../ui/cx.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Progress } from "../../ui/progress.tsx";

interface PinnedTodoPanelProps {
  todos: readonly TodoItem[];
  /** The agent still works through them. */
  isUnderWay: boolean;
  onDismiss: () => void;
}

export function PinnedTodoPanel({ todos, isUnderWay, onDismiss }: PinnedTodoPanelProps) {
  const completed = todos.filter(({ status }) => status === "completed").length;
  const underWay = todos.filter(({ status }) => status === "in_progress");
  const isDone = completed === todos.length;
  const [isOpen, setOpen] = useState(!isDone);
  const list = useRef<HTMLDivElement>(null);
  const current = todos.findIndex(({ status }) => status === "in_progress");
  // Of a long list the first ones are done, and what the agent works on stands below them.
  useLayoutEffect(() => {
    const item = isOpen && list.current?.querySelectorAll("li")[current];
    if (item) item.scrollIntoView({ block: "center" });
  }, [current, isOpen]);
  return (
    <section
      aria-label="Tasks"
      className="flex min-h-9 flex-col rounded-card bg-panel ring-1 ring-line ring-inset"
    >
      <header className="flex h-9 shrink-0 items-center">
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-card px-3.5 text-left -outline-offset-2"
        >
          <span className="max-w-[calc(100%-1.375rem)] shrink-0 truncate text-ink-muted">
            <span className="font-medium text-ink">Tasks:</span> {completed}/{todos.length}{" "}
            completed
            {underWay.length > 0 && ` · ${underWay.length} in progress`}
          </span>
          {!isOpen && underWay[0] && (
            <span className="truncate text-ink-faint">— {underWay[0].content}</span>
          )}
          <ChevronUp
            aria-hidden="true"
            className={cx(
              "ml-auto size-4 shrink-0 text-ink-muted transition-transform",
              isOpen && "rotate-180",
            )}
          />
        </button>
        {(isDone || !isUnderWay) && (
          <IconButton
            label="Dismiss task list"
            size="small"
            className="mr-2 -ml-2"
            onClick={onDismiss}
          >
            <X />
          </IconButton>
        )}
      </header>
      {isOpen && (
        <>
          <Progress
            label="Tasks completed"
            share={completed / todos.length}
            tone={isDone ? "good" : "accent"}
            className="mx-3.5 shrink-0"
          />
          <div
            ref={list}
            data-selectable
            className="my-2.5 max-h-[min(10rem,20vh)] overflow-y-auto px-3.5"
          >
            <TodoItems todos={todos} />
          </div>
        </>
      )}
    </section>
  );
}
