import { type InputHTMLAttributes, type ReactNode, type Ref, useId } from "react";
import { cx } from "./cx.ts";

export const inputClass =
  "w-full rounded-control bg-canvas px-3 text-body text-ink ring-1 ring-inset ring-line-strong transition-shadow placeholder:text-ink-faint focus:outline-none focus:ring-2 focus:ring-accent aria-invalid:ring-bad disabled:opacity-50";

interface TextFieldProps extends InputHTMLAttributes<HTMLInputElement> {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  /** The label is for screen readers only: the place says what the field is. */
  labelHidden?: boolean;
  ref?: Ref<HTMLInputElement>;
}

export function TextField({ label, hint, error, labelHidden, className, ...rest }: TextFieldProps) {
  const id = useId();
  const noteId = `${id}-note`;
  const note = error ?? hint;
  return (
    <div className={cx("flex flex-col gap-1.5", className)}>
      <label
        htmlFor={id}
        className={labelHidden ? "sr-only" : "font-medium text-ink-muted text-small"}
      >
        {label}
      </label>
      <input
        id={id}
        aria-invalid={error ? true : undefined}
        aria-describedby={note ? noteId : undefined}
        className={cx(inputClass, "h-10")}
        {...rest}
      />
      {note && (
        <p
          id={noteId}
          role={error ? "alert" : undefined}
          className={cx("text-small", error ? "text-bad" : "text-ink-faint")}
        >
          {note}
        </p>
      )}
    </div>
  );
}
