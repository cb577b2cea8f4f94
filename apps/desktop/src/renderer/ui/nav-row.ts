import { cx } from "./cx.ts";

/** One line of the sidebar's navigation; the screen that is shown has an accent at its left edge. */
export const navRowClass = (collapsed: boolean): string =>
  cx(
    "relative flex h-9 shrink-0 items-center rounded-control text-ink-muted -outline-offset-2 transition-colors duration-100 hover:bg-hover hover:text-ink aria-[current=page]:bg-hover aria-[current=page]:text-ink [&_svg]:size-4 [&_svg]:shrink-0",
    "before:absolute before:inset-y-2 before:left-0 before:w-0.5 before:rounded-full aria-[current=page]:before:bg-accent",
    collapsed ? "mx-auto w-9 justify-center" : "mx-2 gap-2.5 px-3",
  );
