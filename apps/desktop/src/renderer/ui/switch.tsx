import { Switch as Radix } from "radix-ui";
import { type ReactNode, type Ref, useId } from "react";

interface SwitchProps {
  label: ReactNode;
  description?: ReactNode;
  /** The label is for screen readers only: the place says what is switched. */
  labelHidden?: boolean;
  checked: boolean;
  disabled?: boolean;
  ref?: Ref<HTMLButtonElement>;
  onChange: (checked: boolean) => void;
}

/** A setting that takes effect at once. */
export function Switch({ label, description, labelHidden, onChange, ...state }: SwitchProps) {
  const id = useId();
  return (
    <div className="flex items-start justify-between gap-4">
      <div className={labelHidden ? "sr-only" : "min-w-0"}>
        <label htmlFor={id}>{label}</label>
        {description && (
          <p id={`${id}-about`} className="text-ink-faint text-small">
            {description}
          </p>
        )}
      </div>
      <Radix.Root
        id={id}
        aria-describedby={description ? `${id}-about` : undefined}
        onCheckedChange={onChange}
        className="h-5 w-9 shrink-0 rounded-full bg-line-strong p-0.5 transition-colors duration-100 disabled:opacity-45 aria-checked:bg-brand"
        {...state}
      >
        <Radix.Thumb className="block size-4 rounded-full bg-ink transition-transform duration-100 data-[state=checked]:translate-x-4 data-[state=checked]:bg-on-brand" />
      </Radix.Root>
    </div>
  );
}
