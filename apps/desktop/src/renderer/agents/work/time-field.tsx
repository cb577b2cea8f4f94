import { type ComponentProps, useState } from "react";
import { cx } from "../../ui/cx.ts";
import { inputClass } from "../../ui/field.tsx";

interface TimeFieldProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  /** "20:30", or empty. */
  value: string;
  /** With an empty text for what isn't a time. */
  onChange: (time: string) => void;
}

/**
 * A time of day on the clock of 24 hours that the whole application shows. The browser's own field
 * follows the system's language, and reads 20:30 as something else where that has twelve hours.
 */
export function TimeField({ value, onChange, className, ...input }: TimeFieldProps) {
  const [text, setText] = useState(value);
  return (
    <input
      {...input}
      type="text"
      inputMode="numeric"
      autoComplete="off"
      placeholder="08:00"
      value={text}
      onChange={({ target }) => {
        setText(target.value);
        onChange(typedTime(target.value));
      }}
      onBlur={() => setText((typed) => typedTime(typed) || typed)}
      className={cx(inputClass, className, "h-8 w-20 text-ui tabular-nums")}
    />
  );
}

/** Reads "20:30", "2030", "8.30", "8" and "8:30 pm". */
export function typedTime(text: string): string {
  const [, hours, minutes = "00", half] =
    /^\s*(\d{1,2})(?:\s*[:.h]?\s*(\d{2}))?\s*(am|pm)?\s*$/i.exec(text) ?? [];
  if (hours === undefined || Number(minutes) > 59) return "";
  const hour = half ? (Number(hours) % 12) + (/pm/i.test(half) ? 12 : 0) : Number(hours);
  const isHour = half ? Number(hours) >= 1 && Number(hours) <= 12 : hour <= 23;
  return isHour ? `${String(hour).padStart(2, "0")}:${minutes}` : "";
}
