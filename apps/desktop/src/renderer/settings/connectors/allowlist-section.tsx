import { Trash2 } from "lucide-react";
import { type FormEvent, useEffect, useRef, useState } from "react";
import { useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { onFirstClick } from "../../lib/first-click.ts";
import { Button } from "../../ui/button.tsx";
import { TextField } from "../../ui/field.tsx";
import { FoldingCard } from "../../ui/folding-card.tsx";
import { IconButton } from "../../ui/icon-button.tsx";

/** The addresses that connectors may have. Failures stand in the page's alert. */
export function AllowlistSection() {
  const { allowlist, savingAllowlist, loadAllowlist, changeAllowlist } = useConnectorsStore();
  const [text, setText] = useState("");
  const field = useRef<HTMLInputElement>(null);
  const pattern = text.trim();

  useEffect(() => void loadAllowlist(), [loadAllowlist]);

  /** The button that asked is switched off meanwhile, and would lose the focus. */
  function write(patternsFrom: (patterns: readonly string[]) => readonly string[]) {
    field.current?.focus();
    return changeAllowlist(patternsFrom);
  }

  async function add(event: FormEvent) {
    event.preventDefault();
    if (!allowlist || !pattern) return;
    const isStored = await write((patterns) => [...patterns, pattern]);
    if (isStored) setText((typed) => (typed === text ? "" : typed));
  }

  return (
    <FoldingCard title="URL Allowlist">
      {allowlist === null ? (
        <p className="text-ink-muted">The allowlist has not been read from your HQ.</p>
      ) : (
        <>
          {allowlist.length === 0 ? (
            <p className="text-ink-muted">
              No URL restrictions configured. All connector URLs are allowed.
            </p>
          ) : (
            <ul aria-label="URL patterns">
              {allowlist.map((entry, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a pattern may be listed twice
                <li key={index} className="flex items-center justify-between gap-3">
                  <span className="wrap-anywhere font-mono text-small">{entry}</span>
                  <IconButton
                    label={`Remove ${entry}`}
                    tooltip={null}
                    disabled={savingAllowlist}
                    onClick={onFirstClick(() => write((patterns) => without(patterns, entry)))}
                  >
                    <Trash2 />
                  </IconButton>
                </li>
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
              value={text}
              onChange={(event) => setText(event.currentTarget.value)}
            />
            <Button type="submit" disabled={!pattern || savingAllowlist}>
              Add
            </Button>
          </form>
          <p className="text-ink-faint text-small">
            Use * for wildcards. When the list is empty, all URLs are allowed.
          </p>
        </>
      )}
    </FoldingCard>
  );
}

/** A pattern may be listed twice. */
function without(patterns: readonly string[], pattern: string): readonly string[] {
  const place = patterns.indexOf(pattern);
  return place < 0 ? patterns : patterns.toSpliced(place, 1);
}
