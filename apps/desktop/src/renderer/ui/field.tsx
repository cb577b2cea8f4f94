import { type ComponentProps, type CSSProperties, type ReactNode, useId } from "react";
import { cx } from "./cx.ts";
import { LABEL_CLASS } from "./section-heading.tsx";
import { TextBox, type TextBoxProps } from "./text-box.tsx";

/** What gets the focus scrolls into view together with its label and the note below it. */
export const inputClass =
  "w-full scroll-my-12 rounded-control bg-canvas px-3 text-body text-ink ring-1 ring-inset ring-line-strong transition-shadow placeholder:text-ink-faint focus:outline-none focus:ring-2 focus:ring-accent aria-invalid:ring-bad disabled:opacity-50";

export interface FieldProps {
  label: ReactNode;
  hint?: ReactNode;
  error?: ReactNode;
  /** The label is for screen readers only: the place says what the field is. */
  labelHidden?: boolean;
  className?: string;
}

/** What ties a control to its label and its note. */
interface ControlProps {
  id: string;
  "aria-invalid": true | undefined;
  "aria-describedby": string | undefined;
}

/** A control with its label above it, and its hint or its error below. */
export function Field({
  label,
  hint,
  error,
  labelHidden,
  className,
  children,
}: FieldProps & { children: (control: ControlProps) => ReactNode }) {
  const id = useId();
  const noteId = `${id}-note`;
  const isWrong = Boolean(error);
  const note = isWrong ? error : hint;
  return (
    <div className={cx("flex flex-col gap-1.5", className)}>
      <label htmlFor={id} className={labelHidden ? "sr-only" : LABEL_CLASS}>
        {label}
      </label>
      {children({
        id,
        "aria-invalid": isWrong ? true : undefined,
        "aria-describedby": note ? noteId : undefined,
      })}
      {note && (
        <p
          id={noteId}
          role={isWrong ? "alert" : undefined}
          className={cx("wrap-anywhere text-small", isWrong ? "text-bad" : "text-ink-faint")}
        >
          {note}
        </p>
      )}
    </div>
  );
}

export function TextField({
  label,
  hint,
  error,
  labelHidden,
  className,
  compact = false,
  mono = false,
  ...rest
}: FieldProps &
  ComponentProps<"input"> & {
    /** As high as a button of the usual size, for rows. */
    compact?: boolean;
    mono?: boolean;
  }) {
  return (
    <Field {...{ label, hint, error, labelHidden, className }}>
      {(control) => (
        <input
          {...control}
          dir="auto"
          autoComplete="off"
          className={cx(inputClass, compact ? "h-8 text-ui" : "h-10", mono && "font-mono")}
          {...rest}
        />
      )}
    </Field>
  );
}

interface TextAreaProps extends FieldProps, TextBoxProps {
  mono?: boolean;
  /** Beyond its rows, with its text. Not in a panel that is lower than the window. */
  grows?: boolean;
}

export function TextArea({
  label,
  hint,
  error,
  labelHidden,
  className,
  mono = false,
  grows = true,
  rows = 4,
  ...rest
}: TextAreaProps) {
  return (
    <Field {...{ label, hint, error, labelHidden, className }}>
      {(control) => (
        <TextBox
          {...control}
          rows={rows}
          className={cx(
            inputClass,
            "resize-y py-2 text-ui",
            grows && "field-sizing-content min-h-[calc(var(--rows)*1lh+1rem)]",
            // Drawn larger by hand, it is.
            grows && "[&:not([style*=height])]:max-h-[40vh]",
            mono && "font-mono",
          )}
          style={{ "--rows": rows } as CSSProperties}
          {...rest}
        />
      )}
    </Field>
  );
}
