import type { ButtonHTMLAttributes } from "react";
import { cx } from "./cx.ts";

/** For a link in the middle of text. */
export const linkClass =
  "rounded-small text-accent underline decoration-accent/40 underline-offset-4 transition-colors duration-100 hover:text-accent-strong hover:decoration-accent disabled:pointer-events-none disabled:opacity-45";

/** A button in the middle of text, for what is beside the point of the screen. */
export function LinkButton({ className, ...rest }: ButtonHTMLAttributes<HTMLButtonElement>) {
  return <button type="button" className={cx(linkClass, className)} {...rest} />;
}
