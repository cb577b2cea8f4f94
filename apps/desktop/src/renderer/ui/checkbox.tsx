import { Check, Minus } from "lucide-react";
import type { ReactNode } from "react";

interface CheckboxProps {
  /** "mixed": some of what it stands for is checked. A click then checks all. */
  checked: boolean | "mixed";
  disabled?: boolean;
  /** The id of what explains it. */
  describedBy?: string;
  onChange: (checked: boolean) => void;
  children: ReactNode;
}

export function Checkbox({
  checked,
  disabled = false,
  describedBy,
  onChange,
  children,
}: CheckboxProps) {
  const Tick = checked === "mixed" ? Minus : Check;
  return (
    <label className="flex gap-2.5 text-ink has-disabled:opacity-45">
      <span className="relative mt-0.5 grid size-4 shrink-0 place-items-center">
        <input
          ref={(box) => {
            if (box) box.indeterminate = checked === "mixed";
          }}
          type="checkbox"
          checked={checked === true}
          disabled={disabled}
          aria-describedby={describedBy}
          onChange={(event) => onChange(event.currentTarget.checked)}
          className="absolute inset-0 appearance-none rounded-small border border-ink-faint bg-canvas transition-colors duration-100 checked:border-brand checked:bg-brand indeterminate:border-brand indeterminate:bg-brand"
        />
        {checked && (
          <Tick strokeWidth={3} className="pointer-events-none relative size-3 text-on-brand" />
        )}
      </span>
      {children}
    </label>
  );
}
