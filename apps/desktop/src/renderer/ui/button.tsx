import type { ButtonHTMLAttributes, Ref } from "react";
import { cx } from "./cx.ts";
import { Spinner } from "./spinner.tsx";

export type ButtonLook = "primary" | "secondary" | "quiet" | "danger";

export interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  look?: ButtonLook;
  size?: "small" | "medium" | "large";
  /** Shows that the button's work runs; it can't be pressed again meanwhile. */
  busy?: boolean;
  /** For words that may be longer than their card is wide in a zoomed window. */
  wraps?: boolean;
  ref?: Ref<HTMLButtonElement>;
}

const looks: Record<ButtonLook, string> = {
  // Faded, the blue would look muddy.
  primary:
    "bg-brand text-on-brand not-disabled:shadow-key hover:bg-brand-strong disabled:not-aria-busy:bg-pressed disabled:not-aria-busy:text-ink-faint",
  secondary:
    "bg-raised text-ink ring-1 ring-inset ring-line-strong hover:bg-overlay disabled:opacity-45",
  quiet: "text-ink-muted hover:bg-hover hover:text-ink active:bg-pressed disabled:opacity-45",
  danger: "bg-bad-soft text-bad ring-1 ring-inset ring-bad/40 hover:bg-bad/25 disabled:opacity-45",
};

const sizes = {
  small: "h-7 gap-1.5 px-2.5 text-small",
  medium: "h-8 gap-2 px-3 text-ui",
  large: "h-10 gap-2 px-4 text-body",
};

/** For a link that looks like a button. */
export function buttonClass(
  look: ButtonLook = "secondary",
  size: keyof typeof sizes = "medium",
): string {
  return cx(
    "inline-flex shrink-0 select-none items-center justify-center whitespace-nowrap rounded-control font-medium transition-colors duration-100 disabled:pointer-events-none [&_svg]:size-4 [&_svg]:shrink-0",
    looks[look],
    sizes[size],
  );
}

export function Button({
  look,
  size,
  busy = false,
  wraps = false,
  disabled,
  className,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      className={cx(
        buttonClass(look, size),
        wraps && "h-auto! max-w-full whitespace-normal! py-1",
        wraps && (size === "small" ? "min-h-7" : "min-h-8"),
        className,
      )}
      {...rest}
    >
      {busy && <Spinner />}
      {children}
    </button>
  );
}
