import type { ComponentProps } from "react";
import { cx } from "../../ui/cx.ts";
import { inputClass } from "../../ui/field.tsx";
import { typedTime } from "../../words/typed.ts";

interface TimeFieldProps extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  /** As it is typed, for `typedTime` to read. */
  value: string;
  onChange: (text: string) => void;
}

/**
 * A time of day on the clock of 24 hours that the whole application shows. The browser's own field
 * follows the system's language, and reads 20:30 as something else where that has twelve hours.
 */
export const TimeField = ({ value, onChange, ...input }: TimeFieldProps) => (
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
