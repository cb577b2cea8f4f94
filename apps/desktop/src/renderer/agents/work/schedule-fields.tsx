import type { ComponentProps } from "react";
import { Checkbox } from "../../ui/checkbox.tsx";
import { cx } from "../../ui/cx.ts";
import { inputClass } from "../../ui/field.tsx";
import { RadioGroup } from "../../ui/radio-group.tsx";
import { INTERVAL_BOUNDS, type RoutineFormState } from "./routine-draft.ts";
import { timeZoneInWords } from "../../lib/time-zones.ts";

const WHEN_LABELS = [
  { value: "daily", label: "Every day" },
  { value: "weekdays", label: "Weekdays" },
  { value: "weekly", label: "Weekly" },
  { value: "interval", label: "Every N hours" },
  { value: "once", label: "Once" },
] as const;

const DAY_LABELS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"];

interface ScheduleFieldsProps {
  state: RoutineFormState;
  /** That of the routine's clock time. */
  zone: string;
  /** A single date is read on this computer's clock. */
  localZone: string;
  onChange: (change: Partial<RoutineFormState>) => void;
}

export function ScheduleFields({ state, zone, localZone, onChange }: ScheduleFieldsProps) {
  const { kind, days, everyUnit } = state;
  const tick = (day: number, isOn: boolean) =>
    onChange({ days: isOn ? [...days, day] : days.filter((other) => other !== day) });

  return (
    <div className="flex flex-col gap-3">
      <RadioGroup
        inline
        label="When"
        value={kind}
        options={WHEN_LABELS}
        onChange={(chosen) => onChange({ kind: chosen })}
      />
      {kind === "weekly" && (
        <fieldset aria-label="Days" className="flex flex-wrap gap-x-3 gap-y-2 [&_label]:gap-1.5">
          {DAY_LABELS.map((label, at) => (
            <Checkbox
              key={label}
              checked={days.includes(at + 1)}
              onChange={(on) => tick(at + 1, on)}
            >
              {label}
            </Checkbox>
          ))}
        </fieldset>
      )}
      {kind === "interval" && (
        <InSentence
          before="Every"
          after={everyUnit}
          type="number"
          {...INTERVAL_BOUNDS[everyUnit]}
          // Left to itself, so that it can be emptied without a 0 appearing.
          defaultValue={state.everyValue}
          onChange={({ target }) => onChange({ everyValue: Number(target.value) })}
          className="w-24"
        />
      )}
      {kind === "once" && (
        <InSentence
          before="At"
          after={timeZoneInWords(localZone)}
          type="datetime-local"
          value={state.onceAt}
          onChange={({ target }) => onChange({ onceAt: target.value })}
        />
      )}
      {kind !== "interval" && kind !== "once" && (
        <InSentence
          before="at"
          after={timeZoneInWords(zone)}
          type="time"
          value={state.at}
          onChange={({ target }) => onChange({ at: target.value })}
        />
      )}
    </div>
  );
}

/** A field between two words, which together name it. */
function InSentence({
  before,
  after,
  className,
  ...input
}: ComponentProps<"input"> & { before: string; after: string }) {
  return (
    <label className="flex items-center gap-2 self-start text-ink-muted">
      {before}
      <span className={className}>
        <input {...input} className={cx(inputClass, "scheme-dark h-8 text-ui")} />
      </span>
      {after}
    </label>
  );
}
