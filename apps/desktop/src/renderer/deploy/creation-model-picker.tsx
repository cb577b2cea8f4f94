/*
 * Lets the user search the models and choose one with mouse or keyboard. The typed query narrows
 * the list on each render, and one key handler on the surrounding section moves the focus between
 * the search field and the enabled models. A choice goes out through onSelect and is followed by
 * onClose; the picker itself holds nothing but the query. Models without a usable key stay listed,
 * but disabled.
 */
import { Link } from "@tanstack/react-router";
import { X } from "lucide-react";
import { type KeyboardEvent, useState } from "react";
import { isComposing } from "../hands/is-composing.ts";
import { bringIntoView } from "../ui/bring-into-view.ts";
import { Button, buttonClass } from "../ui/button.tsx";
import { TextField } from "../ui/field.tsx";
import { IconButton } from "../ui/icon-button.tsx";
import { holdsText } from "../words/search-text.ts";
import type { CreationModel } from "./creation-setup.ts";

interface CreationModelPickerProps {
  models: readonly CreationModel[];
  /**
   * Compared with each model's value, not with its label.
   */
  chosen: string;
  checking: boolean;
  onSelect: (model: CreationModel) => void;
  onRefresh: () => void;
  /** Also after a choice. */
  onClose: () => void;
}

export function CreationModelPicker({
  models,
  chosen,
  checking,
  onSelect,
  onRefresh,
  onClose,
}: CreationModelPickerProps) {
  // Lives only as long as the picker is mounted, so each opening starts with an empty search.
  const [query, setQuery] = useState("");
  // Label, provider and value are joined into one text, so a search can hit any of the three.
  const listed = models.filter(({ label, providerLabel, value }) =>
    holdsText(`${label} ${providerLabel} ${value}`, query),
  );

  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, currentTarget } = event;
    // While an input method composes text, Enter and Escape belong to it and must neither choose a
    // model nor close the picker.
    if (isComposing(event.nativeEvent)) return;
    // Stands before the lookup of the stops, so Escape also closes from the close button and the
    // links below the list.
    if (key === "Escape") return onClose();
    // The search field comes first in document order. Disabled models are left out, so the arrows
    // skip them.
    const places = "input, [aria-pressed]:enabled";
    const stops = [...currentTarget.querySelectorAll<HTMLElement>(places)];
    const at = stops.indexOf(target as HTMLElement);
    // Keys pressed on anything else in the section, such as the refresh button, keep their usual
    // effect.
    if (at < 0) return;
    // With the stops field, A and B, ArrowDown on A (1) focuses B (2). On B, stops[3] is undefined
    // and the focus stays.
    if (key === "ArrowDown") stops[at + 1]?.focus();
    else if (key === "ArrowUp") stops[at - 1]?.focus();
    // After a search, Enter chooses the first model found.
    else if (key === "Enter" && at === 0 && query !== "") stops[1]?.click();
    else return;
    // Reached only by the keys handled above; otherwise the arrows would also scroll the list.
    event.preventDefault();
  };
  return (
    <section
      aria-label="Choose model"
      className="flex animate-appear flex-col gap-2 rounded-card bg-panel p-2 ring-1 ring-line ring-inset"
      onKeyDown={onKeyDown}
    >
      <div className="flex items-center gap-2">
        <TextField
          autoFocus
          compact
          labelHidden
          type="search"
          label="Search models"
          placeholder="Search models"
          className="flex-1"
          value={query}
          onChange={(event) => setQuery(event.target.value)}
        />
        <IconButton label="Close model picker" onClick={onClose}>
          <X />
        </IconButton>
      </div>
      <div className="flex max-h-52 flex-col overflow-y-auto">
        {listed.map((model) => (
          <button
            key={model.value}
            ref={model.value === chosen ? bringIntoView : undefined}
            type="button"
            disabled={!model.available}
            aria-pressed={model.value === chosen}
            className="shrink-0 truncate rounded-control px-3 py-1.5 text-left -outline-offset-2 enabled:hover:bg-hover disabled:opacity-45 aria-pressed:bg-accent-soft"
            onClick={() => {
              onSelect(model);
              onClose();
            }}
          >
            {model.value === chosen && "✓ "}
            {model.label}
            <span className="text-ink-muted">
              {` · ${model.providerLabel}`}
              {!model.available && " (no key)"}
            </span>
          </button>
        ))}
        <p role="status" className="px-3 py-1.5 text-ink-muted empty:p-0">
          {listed.length === 0 && "No models found."}
        </p>
      </div>
      <div className="flex gap-1 border-line border-t pt-2">
        <Button look="quiet" size="small" disabled={checking} onClick={onRefresh}>
          Refresh models
        </Button>
        <Link to="/settings/ai-providers" className={buttonClass("quiet", "small")}>
          Set up providers
        </Link>
      </div>
    </section>
  );
}
