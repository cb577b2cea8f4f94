import { RadioGroup as Radix } from "radix-ui";
import { type ReactNode, useId } from "react";
import { cx } from "./cx.ts";

interface RadioGroupProps<Value extends string> {
  /** Its accessible name. */
  label: string;
  value: Value | null;
  options: readonly {
    readonly value: Value;
    readonly label: ReactNode;
    readonly description?: ReactNode;
  }[];
  onChange: (value: Value) => void;
  disabled?: boolean;
  /** Short choices side by side. */
  inline?: boolean;
}

export function RadioGroup<Value extends string>({
  label,
  value,
  options,
  onChange,
  disabled = false,
  inline = false,
}: RadioGroupProps<Value>) {
  const group = useId();
  return (
    <Radix.Root
      aria-label={label}
      value={value}
      disabled={disabled}
      onValueChange={(chosen) => onChange(chosen as Value)}
      className={cx("flex", inline ? "flex-wrap gap-x-5 gap-y-2" : "flex-col gap-3")}
    >
      {options.map((option, index) => {
        const id = `${group}-${index}`;
        return (
          <div key={option.value} className="flex gap-2.5 has-disabled:opacity-45">
            <Radix.Item
              id={id}
              value={option.value}
              aria-describedby={option.description ? `${id}-about` : undefined}
              className="mt-0.5 size-4 shrink-0 rounded-full border border-ink-faint bg-canvas transition-colors aria-checked:border-5 aria-checked:border-brand aria-checked:bg-on-brand"
            />
            <div className="min-w-0">
              <label htmlFor={id}>{option.label}</label>
              {option.description && (
                <p id={`${id}-about`} className="text-ink-faint text-small">
                  {option.description}
                </p>
              )}
            </div>
          </div>
        );
      })}
    </Radix.Root>
  );
}
