import { LISTS } from "../hands/what-goes.ts";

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
