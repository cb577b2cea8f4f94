import { Switch as Radix } from "radix-ui";
import { type ReactNode, type Ref, useId } from "react";

interface SwitchProps {
  label: ReactNode;
  /** The label is for screen readers only: the place says what is switched. */
  labelHidden?: boolean;
  checked: boolean;
  disabled?: boolean;
  ref?: Ref<HTMLButtonElement>;
  onChange: (checked: boolean) => void;
}

/** A setting that takes effect at once. */
export function Switch({ label, labelHidden, onChange, ...state }: SwitchProps) {
  const id = useId();
  return (
    <div className="flex items-start justify-between gap-4">
      <label htmlFor={id} className={labelHidden ? "sr-only" : "min-w-0"}>
        {label}
      </label>
      <Radix.Root
        id={id}
        onCheckedChange={onChange}
        className="h-5 w-9 shrink-0 rounded-full bg-line-strong p-0.5 transition-colors duration-100 disabled:opacity-45 aria-checked:bg-brand"
        {...state}
      >
        <Radix.Thumb className="block size-4 rounded-full bg-ink transition-transform duration-100 data-[state=checked]:translate-x-4 data-[state=checked]:bg-on-brand" />
      </Radix.Root>
    </div>
  );
}
