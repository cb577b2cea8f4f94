import { ChevronDown } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./cx.ts";
import { Field, type FieldProps, inputClass } from "./field.tsx";

export interface SelectOption<Value extends string = string> {
  readonly value: Value;
  readonly label: string;
  readonly disabled?: boolean;
}

export interface SelectGroup<Value extends string = string> {
  readonly label: string;
  readonly options: readonly SelectOption<Value>[];
}

interface SelectProps<Value extends string>
  extends FieldProps,
    Omit<ComponentProps<"select">, "value" | "onChange" | "children"> {
  value: Value;
  options: readonly (SelectOption<Value> | SelectGroup<Value>)[];
  onChange: (value: Value) => void;
  /** As high as a button of the usual size, for rows. */
  compact?: boolean;
}

/** The system's own drop-down: it copes with hundreds of entries, and typing finds one. */
export function Select<Value extends string>({
  label,
  hint,
  error,
  labelHidden,
  className,
  options,
  onChange,
  compact = false,
  ...rest
}: SelectProps<Value>) {
  return (
    <Field {...{ label, hint, error, labelHidden, className }}>
      {(control) => (
        <div className="relative">
          <select
            {...control}
            onChange={(event) => onChange(event.currentTarget.value as Value)}
            className={cx(
              inputClass,
              "scheme-dark appearance-none truncate pr-8",
              compact ? "h-8 text-ui" : "h-10",
            )}
            {...rest}
          >
            {options.map((entry) =>
              "options" in entry ? (
                <optgroup key={`group ${entry.label}`} label={entry.label}>
                  {entry.options.map(drawOption)}
                </optgroup>
              ) : (
                drawOption(entry)
              ),
            )}
          </select>
          <ChevronDown
            aria-hidden="true"
            className="pointer-events-none absolute inset-y-0 right-2.5 my-auto size-4 text-ink-faint"
          />
        </div>
      )}
    </Field>
  );
}

const drawOption = ({ value, label, disabled }: SelectOption) => (
  <option key={value} value={value} disabled={disabled}>
    {label}
  </option>
);
