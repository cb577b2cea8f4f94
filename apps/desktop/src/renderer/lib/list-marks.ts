/**
 * Reads what is selected with the numbers and points of its lists. The browser draws them, and has them
 * in no text; so they stand in the items for a moment that nobody sees.
 */
export function readWithMarks(range: Range, read: () => string): string {
  const { commonAncestorContainer: area } = range;
  const begun = itemsIn(area)
    .filter(isMarked)
    .flatMap((item) => {
      const words = document.createNodeIterator(item, NodeFilter.SHOW_TEXT).nextNode();
      return words instanceof Text && range.comparePoint(words, 0) === 0 ? { item, words } : [];
    });
  // Within one item people mean its words.
  if (begun.length < 2) return read();

  const depths = begun.map(({ item }) => depthOf(item));
  const least = Math.min(...depths);
  const numbers = new Map([...new Set(begun.map(({ item }) => listOf(item)))].flatMap(numbered));
  const marks = begun.map(({ item, words }, index) => {
    const number = numbers.get(item);
    const indent = "   ".repeat((depths[index] ?? 0) - least);
    const mark = `${indent}${number === undefined ? pointOf(item) : `${number}.`} ${boxOf(item)}`;
    // The browser leaves out ordinary spaces at the beginning of a line.
    return { words, mark: mark.replaceAll(" ", "\u00A0") };
  });
  for (const { words, mark } of marks) words.insertData(0, mark);
  const text = read();
  for (const { words, mark } of marks) words.deleteData(0, mark.length);
  return text;
}

/** Gives a copy that begins in the middle of a list the number that stands there. */
export function cloneWithNumber(range: Range): DocumentFragment {
  const item = range.startContainer.parentElement?.closest("li");
  const number = new Map(numbered(item && listOf(item))).get(item ?? null);
  if (!item || number === undefined) return range.cloneContents();
  const written = item.getAttribute("value");
  item.value = number;
  const copy = range.cloneContents();
  if (written === null) item.removeAttribute("value");
  return copy;
}

/** Of reasons for and against, those for it have a "+". */
const pointOf = (item: Element) => (getComputedStyle(item).listStyleType.includes("+") ? "+" : "-");

const isMarked = (item: Element): boolean =>
  boxOf(item) !== "" || getComputedStyle(item).listStyleType !== "none";

/** Whether a task is done, which stands in a list as a drawing. */
export function boxOf(item: Element): string {
  const state = item.querySelector(":scope > svg")?.getAttribute("aria-label");
  if (!state) return "";
  return state === "Done" ? "[x] " : "[ ] ";
}

function depthOf(item: Element): number {
  const outer = listOf(item)?.closest("li");
  return outer ? 1 + depthOf(outer) : 0;
}

/** An ordered list's items with their numbers. */
function numbered(list: Element | null | undefined): [Element | null, number][] {
  if (!(list instanceof HTMLOListElement)) return [];
  const items = itemsIn(list).filter((item) => listOf(item) === list);
  let next = list.start;
  return items.map((item) => {
    const number = item.value || next;
    next = number + 1;
    return [item, number];
  });
}

const itemsIn = (area: Node): HTMLLIElement[] =>
  area instanceof Element ? [...area.querySelectorAll("li")] : [];
const listOf = (item: Element) => item.parentElement?.closest("ol, ul");
