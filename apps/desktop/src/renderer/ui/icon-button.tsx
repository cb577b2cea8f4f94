import type { ReactNode } from "react";
import type { ButtonProps } from "./button.tsx";
import { cx } from "./cx.ts";
import { Tooltip } from "./tooltip.tsx";

interface IconButtonProps extends Omit<ButtonProps, "look" | "busy" | "size"> {
  /** Its accessible name, which is also its tooltip. */
  label: string;
  /** Another tooltip, or null for none. */
  tooltip?: ReactNode;
  size?: "small" | "medium";
}

export function IconButton({
  label,
  tooltip = label,
  size = "medium",
  className,
  ...rest
}: IconButtonProps) {
  const button = (
    <button
      type="button"
      aria-label={label}
      className={cx(
        "inline-flex shrink-0 items-center justify-center rounded-control text-ink-muted transition-colors duration-100 hover:bg-hover hover:text-ink active:bg-pressed disabled:pointer-events-none disabled:opacity-45 aria-disabled:opacity-45 aria-pressed:bg-pressed aria-pressed:text-ink [&_svg]:size-4",
        size === "small" ? "size-6" : "size-8",
        className,
      )}
      {...rest}
    />
  );
  return tooltip === null ? button : <Tooltip text={tooltip}>{button}</Tooltip>;
}
