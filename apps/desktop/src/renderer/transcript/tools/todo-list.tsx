/*
 * Draws a to-do call as a count of its completed entries, the entries themselves and the raw input
 * behind a disclosure. The entries are a component of their own, so they can also be drawn without
 * the count and the input.
 */
import type { TodoItem } from "../../chat-state/tool-input.ts";
import { cx } from "../../ui/cx.ts";
import { Disclosure } from "../disclosure.tsx";

/**
 * Keyed by the status as the entries spell it.
 */
const STATUS_INDICATOR = {
  completed: { mark: "✓", look: "text-good" },
  in_progress: { mark: "◉", look: "text-accent" },
  pending: { mark: "○", look: "text-ink-faint" },
};

export function TodoListBlock({ todos, input }: { todos: readonly TodoItem[]; input: unknown }) {
  // An entry without a status isn't counted here, which agrees with its being drawn as pending.
  const completed = todos.filter(({ status }) => status === "completed").length;
  return (
    <>
      <p className="text-ink-muted text-small">
        {completed}/{todos.length} completed
      </p>
      <TodoItems todos={todos} />
      <Disclosure what="raw">{JSON.stringify(input)}</Disclosure>
    </>
  );
}

export function TodoItems({ todos }: { todos: readonly TodoItem[] }) {
  return (
    <ul className="space-y-1">
      {todos.map(({ content, status = "pending" }, index) => {
        // The default covers a missing status, the fallback one that the table doesn't have. Such
        // an entry gets the pending mark and is neither struck through nor accented.
        const { mark, look } = STATUS_INDICATOR[status] ?? STATUS_INDICATOR.pending;
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: two entries may read the same
          <li key={index} dir="auto" className="flex gap-2">
            <span className={cx("w-3.5 shrink-0 text-center", look)}>{mark}</span>
            <span
              className={cx(
                "wrap-anywhere",
                status === "completed" && "text-ink-faint line-through",
                status === "in_progress" && "text-accent",
              )}
            >
              {content}
            </span>
          </li>
        );
      })}
    </ul>
  );
}
