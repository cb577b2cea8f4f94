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
  return (
    <label className="flex items-center gap-2.5 text-ink-muted has-disabled:opacity-45">
      <input
        ref={(box) => {
          if (box) box.indeterminate = checked === "mixed";
        }}
        type="checkbox"
        checked={checked === true}
        disabled={disabled}
        aria-describedby={describedBy}
        onChange={(event) => onChange(event.currentTarget.checked)}
        className="scheme-dark size-4 shrink-0 accent-brand"
      />
      {children}
    </label>
  );
}
