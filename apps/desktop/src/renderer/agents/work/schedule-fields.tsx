import type { ComponentProps, ReactNode } from "react";
import { Checkbox } from "../../ui/checkbox.tsx";
import { cx } from "../../ui/cx.ts";
import { inputClass } from "../../ui/field.tsx";
import { RadioGroup } from "../../ui/radio-group.tsx";
import { timeZoneInWords } from "../../words/time-zones.ts";
import { localDate } from "../../words/times.ts";
import { typedNumber, typedTime } from "../../words/typed.ts";
import type { FormUnits, RoutineFormState } from "./routine-draft.ts";

const WHEN_LABELS = [
  { value: "daily", label: "Every day" },
  { value: "weekdays", label: "Weekdays" },
  { value: "weekly", label: "Weekly" },
  { value: "interval", label: "Every N hours" },
  { value: "once", label: "Once" },
] as const;

const DAY_LABELS = ["Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"];

interface ScheduleFieldsProps extends FormUnits {
  state: RoutineFormState;
  /** What ties a field to the line that says what is wrong with it; nothing while all is well. */
  tie: (
    field: keyof RoutineFormState,
  ) => Pick<ComponentProps<"input">, "aria-invalid" | "aria-describedby"> | undefined;
  onChange: (change: Partial<RoutineFormState>) => void;
}

export function ScheduleFields(props: ScheduleFieldsProps) {
  const { state, zone, localZone, everyUnit, tie, onChange } = props;
  const { kind, days, everyMinutes } = state;
  const unitMinutes = everyUnit === "hours" ? 60 : 1;
  const everyValue = everyMinutes / unitMinutes;
  const [day = "", time = ""] = state.onceAt.split("T");
  // The date field writes the day as the system's language does, and 01/02 may be either.
  const dayInWords = localDate(`${day}T00:00`);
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
        <fieldset
          aria-label="Days"
          className={cx(
            "flex flex-wrap gap-x-3 gap-y-2 [&_label]:gap-1.5",
            tie("days") && "[&_input]:border-bad",
          )}
        >
          {DAY_LABELS.map((label, at) => (
            <Checkbox
              key={label}
              checked={days.includes(at + 1)}
              describedBy={tie("days")?.["aria-describedby"]}
              onChange={(on) => tick(at + 1, on)}
            >
              {label}
            </Checkbox>
          ))}
        </fieldset>
      )}
      {kind === "interval" && (
        <InSentence before="Every" after={everyUnit}>
          <span className="w-16">
            <input
              autoComplete="off"
              // Left to itself: what was typed so far needn't be a number yet.
              defaultValue={everyValue || ""}
              onChange={({ target }) =>
                onChange({ everyMinutes: (typedNumber(target.value) || 0) * unitMinutes })
              }
              className={cx(inputClass, "h-8 text-ui tabular-nums")}
              {...tie("everyMinutes")}
            />
          </span>
        </InSentence>
      )}
      {kind === "once" && (
        <InSentence
          before="At"
          after={[timeZoneInWords(localZone), dayInWords].filter(Boolean).join(" · ")}
        >
          <span className="w-36">
            <input
              type="date"
              aria-label="Date"
              value={day}
              onChange={({ target }) => onChange({ onceAt: `${target.value}T${time}` })}
              className={cx(inputClass, "scheme-dark h-8 text-ui")}
              {...tie("onceAt")}
            />
          </span>
          <TimeField
            aria-label="Time"
            value={time}
            onChange={(time) => onChange({ onceAt: `${day}T${time}` })}
            {...tie("onceAt")}
          />
        </InSentence>
      )}
      {kind !== "interval" && kind !== "once" && (
        <InSentence before="at" after={timeZoneInWords(zone)}>
          <TimeField value={state.at} onChange={(at) => onChange({ at })} {...tie("at")} />
        </InSentence>
      )}
    </div>
  );
}

/** A field between two words, which together name it. */
const InSentence = (props: { before: string; after: string; children: ReactNode }) => (
  // biome-ignore lint/a11y/noLabelWithoutControl: the field is a child
  <label className="flex flex-wrap items-center gap-2 self-start text-ink-muted">
    {props.before}
    {props.children}
    {props.after}
  </label>
);

interface TimeFieldProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  /** As it is typed, for `typedTime` to read. */
  value: string;
  onChange: (text: string) => void;
}

/**
 * A time of day on the clock of 24 hours that the whole application shows. The browser's own field
 * follows the system's language, and reads 20:30 as something else where that has twelve hours.
 */
const TimeField = ({ value, onChange, ...input }: TimeFieldProps) => (
  <span className="w-20">
    <input
      {...input}
      autoComplete="off"
      placeholder="08:00"
      value={value}
      onChange={({ target }) => onChange(target.value)}
      onBlur={() => onChange(typedTime(value) || value)}
      className={cx(inputClass, "h-8 text-ui tabular-nums")}
    />
  </span>
);
