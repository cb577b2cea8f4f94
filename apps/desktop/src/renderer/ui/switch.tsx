import { Switch as Radix } from "radix-ui";
import type { Ref } from "react";

interface SwitchProps {
  /** For screen readers: the place says what is switched. */
  label: string;
  checked: boolean;
  disabled?: boolean;
  ref?: Ref<HTMLButtonElement>;
  onChange: (checked: boolean) => void;
}

/** A setting that takes effect at once. */
export const Switch = ({ label, onChange, ...state }: SwitchProps) => (
  <Radix.Root
    aria-label={label}
    onCheckedChange={onChange}
    className="block h-5 w-9 shrink-0 rounded-full bg-line-strong p-0.5 transition-colors duration-100 disabled:opacity-45 aria-checked:bg-brand"
    {...state}
  >
    <Radix.Thumb className="block size-4 rounded-full bg-ink transition-transform duration-100 data-[state=checked]:translate-x-4 data-[state=checked]:bg-on-brand" />
  </Radix.Root>
);
