/*
 * Shows and edits the URL patterns that new connectors are held to. The list comes from the
 * connectors store, which is loaded on mount and then kept fresh. Adding and removing both hand
 * `changeAllowlist` a function from the old list to the new one, and both call `onWrite` first so
 * that the page's alert holds no older failure. The form and each row have a write of their own,
 * so one being busy does not disable the others.
 */
import { Trash2 } from "lucide-react";
import { type FormEvent, useEffect, useRef } from "react";
import { visibleText } from "../../../shared/visible-text.ts";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useWrite } from "../../asking/use-write.ts";
import { useDraft } from "../../drafts/drafts.ts";
import { useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { Button } from "../../ui/button.tsx";
import { TextField } from "../../ui/field.tsx";
import { FoldingCard } from "../../ui/folding-card.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { plural } from "../../words/plural.ts";
import { entryKeys } from "../entry-keys.ts";

const WISH = ["The URL Allowlist", "saved"] as const;

/** The addresses that connectors may have. Failures stand in the page's alert, which `onWrite` empties. */
export function AllowlistSection({ onWrite }: { onWrite: () => void }) {
  const { allowlist, loadAllowlist, refreshAllowlist, changeAllowlist } = useConnectorsStore();
  const { busy, run } = useWrite(WISH);
  const draft = useDraft("hq", "URL pattern", "");
  const field = useRef<HTMLInputElement>(null);
  // The trimmed text decides whether Add is enabled and is what gets stored, while the field keeps
  // showing exactly what was typed.
  const pattern = draft.value.trim();
  // The pattern alone can't be the React key, because the same pattern may be listed twice. The
  // keys are matched to the rows by index.
  const keys = entryKeys(allowlist ?? []);

  // `void` drops the promise, since an effect may return only a cleanup function or nothing.
  useEffect(() => void loadAllowlist(), [loadAllowlist]);
  useKeptFresh(refreshAllowlist);

  async function add(event: FormEvent) {
    event.preventDefault();
    // Enter can submit a form without a press on its button, so blank input is stopped here as
    // well.
    if (!pattern) return;
    // The button stays off once its field is empty, and would lose the focus.
    field.current?.focus();
    onWrite();
    // Appends to the list that the store passes in, not to the one this render saw, so a change
    // made in between is not overwritten by an older copy.
    const isAdded = await run(() => changeAllowlist((patterns) => [...patterns, pattern]));
    // The draft is given up only after success; after a failure the typed pattern is still there
    // for another try.
    if (isAdded) draft.letGo();
  }

  return (
    <FoldingCard
      title="URL Allowlist"
      actions={allowlist && <span className="text-ink-muted text-small">{extent(allowlist)}</span>}
    >
      {allowlist === null ? (
        <p className="text-ink-muted">The allowlist has not loaded yet.</p>
      ) : (
        <>
          {allowlist.length === 0 ? (
            <p className="text-ink-muted">
              No URL restrictions configured. All connector URLs are allowed.
            </p>
          ) : (
            <ul aria-label="URL patterns">
              {allowlist.map((entry, index) => (
                <Pattern key={keys[index]} pattern={entry} onWrite={onWrite} />
              ))}
            </ul>
          )}
          <form className="flex gap-2" onSubmit={add}>
            <TextField
              ref={field}
              label="URL pattern"
              labelHidden
              compact
              mono
              spellCheck={false}
              className="flex-1"
              placeholder="https://*.example.com/*"
              value={draft.value}
              onChange={(event) => draft.write(event.currentTarget.value)}
            />
            <Button type="submit" disabled={!pattern || busy}>
              Add
            </Button>
          </form>
          <p className="text-ink-faint text-small">
            Use * for wildcards. When the list is empty, all URLs are allowed. Connectors that were
            added before stay connected, whatever their URL.
          </p>
        </>
      )}
    </FoldingCard>
  );
}

/** Has a removal of its own, so that several patterns can be removed one right after the other. */
function Pattern({ pattern, onWrite }: { pattern: string; onWrite: () => void }) {
  // Selects only the action, so a row does not render again through this hook when other parts of
  // the store change.
  const changeAllowlist = useConnectorsStore((store) => store.changeAllowlist);
  const { busy, run } = useWrite(WISH);
  // Only for display and for the button's label. The removal compares the raw pattern, since the
  // shown text may differ from it.
  const shown = visibleText(pattern);
  const remove = () => {
    onWrite();
    return run(() => changeAllowlist((patterns) => without(patterns, pattern)));
  };
  return (
    <li className="flex items-center justify-between gap-3">
      <span className="wrap-anywhere font-mono text-small">{shown}</span>
      <IconButton label={`Remove ${shown}`} tooltip={null} disabled={busy} onClick={remove}>
        <Trash2 />
      </IconButton>
    </li>
  );
}

/** Says also while the card is folded what holds, and for what. */
const extent = ({ length }: readonly string[]): string =>
  length === 0 ? "All URLs allowed" : `${plural(length, "pattern")} allowed for new connectors`;

/** A pattern may be listed twice. */
function without(patterns: readonly string[], pattern: string): readonly string[] {
  // Takes out the first match only: removing "a" from ["a", "b", "a"] leaves ["b", "a"]. A pattern
  // that is no longer listed gives back the same array.
  const place = patterns.indexOf(pattern);
  return place < 0 ? patterns : patterns.toSpliced(place, 1);
}
