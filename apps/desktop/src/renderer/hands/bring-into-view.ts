import { LISTS } from "./what-goes.ts";

/** As a `ref`: what has just appeared may lie below the part that can be seen. */
export const bringIntoView = (element: HTMLElement | null): void =>
  element?.scrollIntoView({ block: "nearest" });

/** The same for what had to be read first, unless the user has scrolled on meanwhile. */
export function bringIntoViewOnceRead(element: HTMLElement | null): void {
  const { top } = element?.getBoundingClientRect() ?? { top: -1 };
  if (top >= 0 && top < innerHeight) bringIntoView(element);
}

/** What one has just made: the row that `making` adds to a list of the page, once its form has closed. */
export async function bringMadeIntoView<Made>(making: Promise<Made>): Promise<Made> {
  const lists = [...document.querySelectorAll(`main :is(${LISTS})`)];
  const rows = () => lists.flatMap((list) => [...list.children]);
  const before = new Set(rows());
  const showNew = () =>
    rows()
      .find((row) => !before.has(row))
      ?.scrollIntoView({ block: "nearest" });
  const made = await making;
  setTimeout(showNew, 100);
  return made;
}
