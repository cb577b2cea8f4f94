import { Search } from "lucide-react";
import type { ComponentProps } from "react";
import { cx } from "./cx.ts";
import { inputClass } from "./field.tsx";

/** Narrows a list down while one types. Its place gives it its width. */
export function SearchField({
  label,
  className,
  ...rest
}: { label: string } & ComponentProps<"input">) {
  return (
    <div className={cx("relative", className)}>
      <Search className="pointer-events-none absolute inset-y-0 left-2.5 my-auto size-4 text-ink-faint" />
      <input
        type="search"
        aria-label={label}
        dir="auto"
        autoComplete="off"
        className={cx(inputClass, "scheme-dark h-8 pl-8 text-ui")}
        {...rest}
      />
    </div>
  );
}
