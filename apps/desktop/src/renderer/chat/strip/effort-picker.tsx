import { Check, ChevronDown, Gauge } from "lucide-react";
import { Popover } from "radix-ui";
import { type KeyboardEvent, useState } from "react";
import type { MobileEffort } from "../../../shared/conversations.ts";
import {
  clampEffortForDisplay,
  DEFAULT_EFFORT_HINT,
  MOBILE_EFFORT_LABELS,
} from "../../chat-state/effort.ts";
import { cx } from "../../ui/cx.ts";

type Effort = MobileEffort | null;

interface EffortPickerProps {
  /** None stands for the model's usual effort. */
  value: Effort;
  /** What the agent's model accepts. */
  levels: readonly MobileEffort[];
  disabled: boolean;
  onChange: (effort: Effort) => Promise<void>;
}

export const effortLabel = (effort: Effort): string =>
  effort ? MOBILE_EFFORT_LABELS[effort] : "Default";

export function ChatEffortPicker({ value, levels, disabled, onChange }: EffortPickerProps) {
  const [isOpen, setOpen] = useState(false);
  const [isSaving, setSaving] = useState(false);
  const shown = value && clampEffortForDisplay(value, levels);

  const choose = async (effort: Effort) => {
    setOpen(false);
    if (effort === value) return;
    setSaving(true);
    await onChange(effort);
    setSaving(false);
  };

  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger
        aria-label={`Effort: ${effortLabel(shown)}`}
        aria-haspopup="listbox"
        title={isSaving ? "Saving…" : effortTitle(value, shown)}
        disabled={disabled || isSaving || levels.length === 0}
        className="flex h-7 shrink-0 items-center gap-1.5 rounded-control px-2 text-ink-muted text-small transition-colors hover:bg-hover hover:text-ink disabled:pointer-events-none disabled:opacity-45 aria-expanded:bg-pressed aria-expanded:text-ink"
      >
        <Gauge className="size-3.5" />
        <span className="@max-[32rem]:hidden">{effortLabel(shown)}</span>
        <ChevronDown className="size-3" />
      </Popover.Trigger>
      <Popover.Portal>
        <Popover.Content
          role="listbox"
          aria-label="Effort"
          align="start"
          sideOffset={4}
          collisionPadding={8}
          onKeyDown={moveFocus}
          onOpenAutoFocus={(event) => {
            event.preventDefault();
            if (event.currentTarget instanceof Element) {
              event.currentTarget.querySelector<HTMLElement>("[aria-selected=true]")?.focus();
            }
          }}
          className="z-50 flex w-52 animate-appear flex-col rounded-control bg-overlay p-1 shadow-popover outline-none"
        >
          {[null, ...levels].map((effort) => (
            <button
              key={effort}
              type="button"
              role="option"
              aria-selected={effort === shown}
              onClick={() => choose(effort)}
              className="flex min-h-8 items-center gap-2 rounded-small px-2 py-1 text-left outline-none hover:bg-hover focus-visible:bg-hover"
            >
              <span className="min-w-0 flex-1">
                {effortLabel(effort)}
                {effort === null && (
                  <span className="block text-ink-faint text-small">{DEFAULT_EFFORT_HINT}</span>
                )}
              </span>
              <Check className={cx("size-4 text-accent", effort !== shown && "invisible")} />
            </button>
          ))}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

export function effortTitle(stored: Effort, shown: Effort): string {
  if (stored === null) return DEFAULT_EFFORT_HINT;
  return stored === shown
    ? "Change effort for this conversation"
    : `Saved: ${effortLabel(stored)}; this model uses ${effortLabel(shown)}`;
}

function moveFocus(event: KeyboardEvent<HTMLElement>): void {
  const step = event.key === "ArrowDown" ? 1 : event.key === "ArrowUp" ? -1 : undefined;
  if (!step) return;
  event.preventDefault();
  const options = [...event.currentTarget.querySelectorAll<HTMLElement>("[role=option]")];
  const place = options.findIndex((option) => option.matches(":focus"));
  options.at((place + step) % options.length)?.focus();
}
