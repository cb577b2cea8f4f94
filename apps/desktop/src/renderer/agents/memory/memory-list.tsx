import { memo, useDeferredValue, useState } from "react";
import type { MemoryEntry } from "../../../shared/agents.ts";
import { useWrite } from "../../asking/use-write.ts";
import { bringIntoView } from "../../ui/bring-into-view.ts";
import { Button } from "../../ui/button.tsx";
import { rowsClass } from "../../ui/card.tsx";
import { Chevron } from "../../ui/chevron.tsx";
import { cx } from "../../ui/cx.ts";
import { NothingHere } from "../../ui/empty-state.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { localDateAndClock } from "../../words/times.ts";
import { ListFilter, matching } from "../list-filter.tsx";
import { NotSaved } from "../not-saved.tsx";
import { memoryDraft } from "./edit-form.tsx";
import { memoryTypes } from "./memory-types.ts";

interface RowsProps {
  agentId: string;
  onEdit: (name: string) => Promise<void>;
  onDelete: (name: string) => Promise<void>;
}

interface MemoryListProps extends RowsProps {
  memories: readonly MemoryEntry[];
}

export function MemoryList(props: MemoryListProps) {
  const { memories } = props;
  const [query, setQuery] = useState("");
  // Typing never waits for a long list to be drawn.
  const shownQuery = useDeferredValue(query);
  if (memories.length === 0) {
    return <NothingHere>No memories yet. The agent saves them as it learns.</NothingHere>;
  }
  return (
    <>
      <ListFilter
        noun="memories"
        query={query}
        onChange={setQuery}
        matches={matching(memories, shownQuery).length}
        total={memories.length}
      />
      <Sections {...props} query={shownQuery} />
    </>
  );
}

const Sections = memo(function Sections(props: MemoryListProps & { query: string }) {
  const { memories, query, ...rest } = props;
  const [expanded, setExpanded] = useState<string | null>(null);
  const found = matching(memories, query);
  const sections = memoryTypes(found)
    .map(({ value, label }) => ({ label, entries: found.filter(({ type }) => type === value) }))
    .filter(({ entries }) => entries.length > 0);
  return (
    <>
      {query !== "" && sections.length === 0 && (
        <NothingHere>No memories match “{query}”.</NothingHere>
      )}
      {sections.map(({ label, entries }) => (
        <section key={label} className="flex flex-col gap-2">
          <h3 className={LABEL_CLASS}>
            {label} ({entries.length})
          </h3>
          <ul className={rowsClass}>
            {entries.map((entry) => (
              <MemoryRow
                key={entry.name}
                entry={entry}
                isExpanded={expanded === entry.name}
                onExpand={setExpanded}
                {...rest}
              />
            ))}
          </ul>
        </section>
      ))}
    </>
  );
});

interface MemoryRowProps extends RowsProps {
  entry: MemoryEntry;
  isExpanded: boolean;
  /** One row at a time, or none. */
  onExpand: (name: string | null) => void;
}

const MemoryRow = memo(function MemoryRow(props: MemoryRowProps) {
  const { agentId, entry, isExpanded, onExpand, onEdit, onDelete } = props;
  const { name, description, source, updatedAt } = entry;
  const { busy: isOpening, run: open } = useWrite([name, "opened"]);
  const { busy: isDeleting, run: remove } = useWrite([name, "deleted"]);
  const line = cx("block", isExpanded ? "wrap-anywhere" : "truncate");
  return (
    // Hundreds of them would hold up the opening of the tab.
    <li className="[contain-intrinsic-height:auto_3.5rem] [content-visibility:auto]">
      <button
        type="button"
        aria-expanded={isExpanded}
        onClick={() => onExpand(isExpanded ? null : name)}
        className="flex w-full items-center gap-3 rounded-card px-4 py-2.5 text-left -outline-offset-2"
      >
        <Chevron size="size-4" />
        <span className="min-w-0 flex-1">
          <span className={cx(line, "font-mono text-ink-muted text-small")}>{name}</span>
          <span className={line}>{description}</span>
        </span>
        <NotSaved agentId={agentId} field={memoryDraft(name)} />
        <span className="max-w-40 truncate text-ink-faint text-small">{source}</span>
      </button>
      {isExpanded && (
        <div ref={bringIntoView} className="flex items-center gap-2 pr-4 pb-3 pl-11">
          <p className="min-w-0 flex-1 truncate text-ink-faint text-small">
            Updated {localDateAndClock(updatedAt) ?? updatedAt}
          </p>
          {/* Never off: it has to have the focus, for the dialog to return it here. */}
          <Button
            size="small"
            aria-busy={isOpening}
            className="aria-busy:opacity-60"
            onClick={() => open(() => onEdit(name))}
          >
            Edit
          </Button>
          <Button
            look="danger"
            size="small"
            busy={isDeleting}
            onClick={() => remove(() => onDelete(name))}
          >
            Delete
          </Button>
        </div>
      )}
    </li>
  );
});
