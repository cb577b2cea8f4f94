import { useState } from "react";
import { SearchField } from "../ui/search-field.tsx";
import { holdsText } from "../words/search-text.ts";

const MOST_WITHOUT_FILTER = 5;

/** The entries whose name or description holds the text; blanks alone filter nothing. */
export function matching<Entry extends { readonly name: string; readonly description: string }>(
  entries: readonly Entry[],
  query: string,
): readonly Entry[] {
  if (query.trim() === "") return entries;
  const holds = (text: string) => holdsText(text, query);
  return entries.filter(({ name, description }) => holds(name) || holds(description));
}

interface ListFilterProps {
  noun: "memories" | "skills";
  query: string;
  onChange: (query: string) => void;
  matches: number;
  total: number;
}

export function ListFilter({ noun, query, onChange, matches, total }: ListFilterProps) {
  // Once there it stays when the list shrinks: one that is set could never be taken off, and the rows
  // would move up under the hand that removes one after another.
  const [isShown, setShown] = useState(false);
  if (!isShown && total > MOST_WITHOUT_FILTER) setShown(true);
  if (!isShown && query === "") return null;
  return (
    <div className="flex items-center gap-3">
      <SearchField
        label={`Filter ${noun}`}
        placeholder={`Filter ${noun}…`}
        className="w-60"
        value={query}
        onChange={(event) => onChange(event.target.value)}
      />
      <p role="status" className="text-ink-faint text-small">
        {query !== "" && `${matches} of ${total} ${noun} match`}
      </p>
    </div>
  );
}
