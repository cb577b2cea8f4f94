import { boxOf, cloneWithNumber, readWithMarks } from "./list-marks.ts";

/** What can be selected, as tokens.css has it. */
const READABLE = "p, pre, code, [data-selectable]";
const UNREADABLE = "button, svg, .select-none, .sr-only";
/** Without these around them, items, cells and lines of code would run together. */
const FRAMES = "ol, ul, table, thead, tbody, tr, code, strong, em, s, a";
const TEXT_BLOCKS = "p, li, th, td, blockquote, [data-selectable]";
const KEPT = ["href", "src", "alt", "start", "value", "dir"];

/**
 * Gives other programs what is copied or dragged there as text that looks like theirs. The browser would
 * give them the page's colours too: a reply came into a letter white on black.
 */
export function copyWithoutColours(page: Document): void {
  const give = (data: DataTransfer | null): boolean => {
    const selection = page.getSelection();
    if (!selection || selection.isCollapsed) return false;
    const range = selection.getRangeAt(0);
    const text = readWithMarks(range, () => selection.toString()).replaceAll("\u00A0", " ");
    if (!text) return false;
    data?.setData("text/plain", text);
    data?.setData("text/html", markupOf(range, text));
    return true;
  };
  page.addEventListener("copy", (event) => {
    if (give(event.clipboardData)) event.preventDefault();
  });
  page.addEventListener("dragstart", ({ target, dataTransfer }) => {
    // Links and pictures are dragged as such.
    if (target instanceof Text) give(dataTransfer);
  });
}

function markupOf(range: Range, text: string): string {
  const copy = document.createElement("div");
  copy.append(cloneWithNumber(range));
  const { commonAncestorContainer: common } = range;
  let around = common instanceof Element ? common : common.parentElement;
  copy.toggleAttribute("data-selectable", Boolean(around?.closest(READABLE)));
  for (const item of copy.querySelectorAll("li")) item.prepend(boxOf(item));
  for (const part of copy.querySelectorAll(UNREADABLE)) part.remove();
  const isInCode = Boolean(around?.closest("pre"));
  const texts = document.createNodeIterator(copy, NodeFilter.SHOW_TEXT);
  for (let one = texts.nextNode() as Text | null; one; one = texts.nextNode() as Text | null) {
    if (!one.parentElement?.closest(READABLE)) one.remove();
    else if (!isInCode && !one.parentElement.closest("pre")) breakFirstLine(one);
  }

  for (; around; around = around.parentElement) {
    const isCode = around.matches("pre");
    if (isCode ? !text.includes("\n") : around.matches(TEXT_BLOCKS)) break;
    if (!isCode && !around.matches(FRAMES)) continue;
    const frame = around.cloneNode() as Element;
    frame.append(...copy.childNodes);
    copy.append(frame);
  }
  for (const part of copy.querySelectorAll<HTMLElement>("*")) {
    for (const name of part.getAttributeNames())
      if (!KEPT.includes(name)) part.removeAttribute(name);
    if (part instanceof HTMLTableElement) part.border = "1";
  }
  return copy.innerHTML;
}

/** A letter knows no other breaks. */
function breakFirstLine(text: Text): void {
  const end = text.data.indexOf("\n");
  if (end < 0) return;
  const rest = text.splitText(end);
  rest.deleteData(0, 1);
  rest.before(document.createElement("br"));
}
