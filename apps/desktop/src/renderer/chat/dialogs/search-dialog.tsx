import { Search } from "lucide-react";
import { Dialog } from "radix-ui";
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from "react";
import { isComposing } from "../../hands/is-composing.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { cx } from "../../ui/cx.ts";
import { useOpener } from "../../ui/dialog.tsx";
import { holdsText } from "../../words/search-text.ts";
import { goHome } from "../keyboard/keyboard-home.ts";

export interface SearchEntry {
  readonly key: string;
  /** What the search looks through. */
  readonly texts: readonly string[];
  readonly content: ReactNode;
  /** Buttons at the row's end. */
  readonly actions?: ReactNode;
  /** Stands in the row's place: its name being edited, or a question about it. */
  readonly instead?: ReactNode;
}

/** So many rows more than fill the list; the next ones follow as its end comes into sight. */
const ROWS_AT_ONCE = 50;
const NEAR_END = 400;

interface SearchDialogProps {
  title: string;
  placeholder: string;
  hint: string;
  entries: readonly SearchEntry[];
  initialKey?: string | undefined;
  emptyText: string;
  /** After the rows. */
  children?: ReactNode;
  onSearch?: (text: string) => void;
  onChoose: (key: string) => void;
  onClose: () => void;
}

/** A list to search in and to choose from without leaving the search field. */
export function SearchDialog({
  title,
  placeholder,
  hint,
  entries,
  initialKey,
  emptyText,
  children,
  onSearch,
  onChoose,
  onClose,
}: SearchDialogProps) {
  const [search, setSearch] = useState("");
  // By its key too: chats change their places while their agents work.
  const [selection, setSelection] = useState(() => {
    const index = entries.findIndex(({ key }) => key === initialKey);
    return placeIn(entries, Math.max(0, index));
  });
  const [reach, setReach] = useState(selection.index + ROWS_AT_ONCE);
  const hasChosen = useRef(false);
  const opener = useOpener(true);
  const field = useRef<HTMLInputElement>(null);
  const id = useId();
  const found = matching(entries, search);
  const place = found.findIndex(({ key }) => key === selection.key);
  const selected = place >= 0 ? place : Math.min(selection.index, found.length - 1);
  const shown = found.slice(0, Math.max(reach, selected + 1));
  const rowId = (index: number) => `${id}-${index}`;

  const choose = (index: number) => {
    const entry = shown[index];
    if (!entry) return;
    hasChosen.current = true;
    onChoose(entry.key);
  };
  const select = (index: number) => {
    const place = Math.max(0, Math.min(index, shown.length - 1));
    setSelection(placeIn(shown, place));
    if (place === shown.length - 1) setReach(shown.length + ROWS_AT_ONCE);
    document.getElementById(rowId(place))?.scrollIntoView({ block: "nearest" });
  };
  const onKeyDown = (event: KeyboardEvent) => {
    if (isComposing(event.nativeEvent)) return;
    const action = {
      ArrowDown: () => select(selected + 1),
      ArrowUp: () => select(selected - 1),
      Enter: () => choose(selected),
    }[event.key];
    if (!action) return;
    event.preventDefault();
    action();
  };

  return (
    <Dialog.Root open onOpenChange={onClose}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-0 z-40 animate-appear bg-scrim" />
        <Dialog.Content
          // When a row's field or button goes, its focus comes here.
          onFocus={({ target, currentTarget }) =>
            target === currentTarget && field.current?.focus()
          }
          onEscapeKeyDown={(event) => {
            // What stands in a row's place has its own use for the key.
            const isForRow =
              event.target instanceof Element && event.target.closest("[data-instead]");
            if (isForRow) event.preventDefault();
            else event.stopPropagation();
          }}
          onCloseAutoFocus={(event) => {
            event.preventDefault();
            if (!hasChosen.current) focusIfLost(opener.current);
            goHome();
          }}
          className="fixed inset-x-0 top-[10vh] z-40 mx-auto flex max-h-[75vh] w-[calc(100vw-3rem)] max-w-lg animate-rise flex-col rounded-sheet bg-raised shadow-dialog outline-none"
        >
          <header className="flex flex-col gap-2.5 px-4 pt-4 pb-3">
            <Dialog.Title className="font-semibold text-title">{title}</Dialog.Title>
            <div className="flex items-center gap-2.5 rounded-control bg-canvas px-3 ring-1 ring-line-strong ring-inset focus-within:ring-accent">
              <Search className="size-4 shrink-0 text-ink-faint" aria-hidden="true" />
              <input
                ref={field}
                role="combobox"
                aria-label={placeholder}
                aria-expanded
                aria-controls={id}
                aria-activedescendant={shown[selected] && rowId(selected)}
                dir="auto"
                autoComplete="off"
                placeholder={placeholder}
                value={search}
                onChange={({ currentTarget }) => {
                  setSearch(currentTarget.value);
                  onSearch?.(currentTarget.value);
                  setSelection(placeIn(matching(entries, currentTarget.value), 0));
                  setReach(ROWS_AT_ONCE);
                }}
                onKeyDown={onKeyDown}
                className="h-10 min-w-0 flex-1 bg-transparent text-body outline-none placeholder:text-ink-faint"
              />
            </div>
            <Dialog.Description className="text-ink-faint text-small">{hint}</Dialog.Description>
          </header>
          {/* The rows are its options; the buttons beside them are not. */}
          <div
            id={id}
            role="listbox"
            aria-label={title}
            aria-owns={shown.map((_, index) => rowId(index)).join(" ")}
          />
          <div
            onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
              const isNearEnd = scrollHeight - scrollTop - clientHeight < NEAR_END;
              if (isNearEnd && shown.length < found.length) setReach(shown.length + ROWS_AT_ONCE);
            }}
            className={cx(
              "min-h-0 border-line border-t p-2",
              // To find out whether it needs a scroll bar, the browser would lay out every row twice
              // for each change in one of them, as when the pointer passes over it.
              shown.length < ROWS_AT_ONCE ? "overflow-y-auto" : "overflow-y-scroll",
            )}
          >
            <ul role="presentation">
              {shown.map((entry, index) => (
                <Row
                  key={entry.key}
                  id={rowId(index)}
                  entry={entry}
                  isSelected={index === selected}
                  onSelect={() => setSelection(placeIn(shown, index))}
                  onChoose={() => choose(index)}
                />
              ))}
            </ul>
            {/* There from the start: what comes together with its text isn't read out. */}
            <p role="status" className="px-3 py-4 text-ink-muted empty:p-0">
              {shown.length === 0 && emptyText}
            </p>
            {children}
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

interface RowProps {
  id: string;
  entry: SearchEntry;
  isSelected: boolean;
  onSelect: () => void;
  onChoose: () => void;
}

function Row({ id, entry, isSelected, onSelect, onChoose }: RowProps) {
  // The pointer selects a row too. To draw the buttons of all would hold up each letter of a search.
  const [visited, setVisited] = useState(false);
  if (isSelected && !visited) setVisited(true);
  if (entry.instead)
    return (
      <li data-instead className="flex min-h-12.5 flex-col justify-center px-3">
        {entry.instead}
      </li>
    );
  return (
    <li
      role="presentation"
      data-row
      className="relative"
      onPointerMove={isSelected ? undefined : onSelect}
    >
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the search field has the keys */}
      <div
        id={id}
        role="option"
        tabIndex={-1}
        aria-selected={isSelected}
        onClick={onChoose}
        className={cx(
          "relative flex min-h-10 flex-col justify-center rounded-control px-3 py-1.5 outline-none",
          isSelected &&
            "bg-hover before:absolute before:inset-y-2 before:left-0 before:w-0.5 before:rounded-full before:bg-accent",
          Boolean(entry.actions) && "row-active:pr-18",
        )}
      >
        {entry.content}
      </div>
      {visited && entry.actions && (
        <div className="absolute inset-y-0 right-2 flex items-center opacity-0 row-active:opacity-100">
          {entry.actions}
        </div>
      )}
    </li>
  );
}

const placeIn = (entries: readonly SearchEntry[], index: number) => ({
  index,
  key: entries[index]?.key,
});

function matching(entries: readonly SearchEntry[], search: string): readonly SearchEntry[] {
  if (search.trim() === "") return entries;
  return entries.filter(({ texts }) => texts.some((text) => holdsText(text, search)));
}
