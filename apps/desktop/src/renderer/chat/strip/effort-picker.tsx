import { ChevronDown, Gauge } from "lucide-react";
import { Popover } from "radix-ui";
import { useRef, useState } from "react";
import type { MobileEffort } from "../../../shared/conversations.ts";
import {
  clampEffortForDisplay,
  DEFAULT_EFFORT_HINT,
  effortLabel,
} from "../../chat-state/effort.ts";
import { useFocusAfter } from "../../hands/use-focus-after.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { STRIP_TRIGGER_CLASS, StripList, StripOption } from "./strip-list.tsx";

type Effort = MobileEffort | null;

interface EffortPickerProps {
  chatKey: string;
  /** None stands for the model's usual effort. */
  value: Effort;
  /** What the agent's model accepts. */
  levels: readonly MobileEffort[];
  disabled: boolean;
  onChange: (effort: Effort) => Promise<void>;
}

export function ChatEffortPicker({
  chatKey,
  value,
  levels,
  disabled,
  onChange,
}: EffortPickerProps) {
  const [isOpen, setOpen] = useState(false);
  const [isSaving, save] = useUnderWay(`effort ${chatKey}`);
  const trigger = useRef<HTMLButtonElement>(null);
  const shown = value && clampEffortForDisplay(value, levels);

  // The button can't take the focus back from its list while it is off.
  useFocusAfter(isSaving, trigger);

  const choose = (effort: Effort) => {
    setOpen(false);
    if (effort !== value) save(() => onChange(effort));
  };

  return (
    <Popover.Root open={isOpen} onOpenChange={setOpen}>
      <Popover.Trigger
        ref={trigger}
        aria-label={`Effort: ${effortLabel(shown)}`}
        aria-haspopup="listbox"
        title={isSaving ? "Saving…" : effortTitle(value, shown)}
        disabled={disabled || isSaving}
        className={`${STRIP_TRIGGER_CLASS} shrink-0`}
      >
        <Gauge className="size-3.5" />
        <span className="@max-[32rem]:hidden">{effortLabel(shown)}</span>
        <ChevronDown className="size-3 @max-[32rem]:hidden" />
      </Popover.Trigger>
      <StripList label="Effort" className="w-52">
        {[null, ...levels].map((effort) => (
          <StripOption key={effort} isSelected={effort === shown} onChoose={() => choose(effort)}>
            {effortLabel(effort)}
            {effort === null && (
              <span className="block text-ink-faint text-small">{DEFAULT_EFFORT_HINT}</span>
            )}
          </StripOption>
        ))}
      </StripList>
    </Popover.Root>
  );
}

function effortTitle(stored: Effort, shown: Effort): string {
  if (stored === null) return DEFAULT_EFFORT_HINT;
  return stored === shown
    ? "Change effort for this conversation"
    : `Saved: ${effortLabel(stored)}; this model uses ${effortLabel(shown)}`;
}
