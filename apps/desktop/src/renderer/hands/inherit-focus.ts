import { watchTyping } from "./watch-typing.ts";

/** What a hand aims at: the rows of lists and tables, and the cards of a page. */
const ROWS = "li, tr, section, article";
const HEADINGS = "h1, h2, h3, h4, h5, h6";
/** What only leads on or unfolds. Of any other button nobody can tell that it does nothing at once. */
export const LEADING = "a, [aria-haspopup], [aria-expanded]";

/** An element around the focus, and what stood after it and before it. */
type Place = readonly [element: HTMLElement, next: Element | null, previous: Element | null];

/** What got the focus without being asked for, while it has it. */
let resting: Element | null = null;

/**
 * A ref for an area whose controls go away under the user's hands. The focus then rests on the next row
 * or on a heading, from where Tab goes on: never on a control, since the next Space would press it.
 */
export function inheritFocus(area: HTMLElement | null): (() => void) | undefined {
  if (!area) return;
  let trail: readonly Place[] = [];
  let isByMouse = false;
  const ending = new AbortController();
  const isTyping = watchTyping(document, ending.signal);
  const listening = { signal: ending.signal, capture: true };

  /** A dialog only borrows the focus, and so does a menu. */
  let borrower: Element | null = null;
  const note = ({ target }: Event) => {
    if (!(target instanceof HTMLElement)) return;
    borrower = overlayOf(target, area);
    if (!borrower) trail = placesAround(target, area);
  };
  const notePress = ({ target }: Event) => {
    isByMouse = true;
    if (!(target instanceof Element) || trail[0]?.[0].contains(target) || overlayOf(target, area))
      return;
    // A button that opens a menu leaves the focus to that.
    trail = placesAround(target.closest<HTMLElement>("button, input, select, textarea, a"), area);
  };
  document.addEventListener("focusin", note, listening);
  document.addEventListener("pointerdown", notePress, listening);
  document.addEventListener("keydown", () => (isByMouse = false), listening);

  const changes = new MutationObserver(() => {
    const [own] = trail[0] ?? [];
    if (!own || own.isConnected || borrower?.isConnected) return;
    if (document.activeElement !== document.body) return;
    if (isTyping()) trail = [];
    else restIn(heir(trail) ?? area, !isByMouse);
  });
  changes.observe(document.body, { subtree: true, childList: true });
  return () => {
    ending.abort();
    changes.disconnect();
  };
}

/** The dialog or menu over the area in which something stands. */
function overlayOf(element: Element, area: HTMLElement): Element | null {
  const overlay = element.closest("[role=dialog], [role=menu]");
  return overlay?.contains(area) ? null : overlay;
}

/** Whether the keyboard was left there, and the user hasn't gone there. */
export const isResting = (element: Element | null): boolean =>
  resting === element && document.activeElement === element;

/** Whether nobody would miss the focus where it is: a better place may take it. */
export const isFocusLost = (): boolean =>
  document.activeElement === document.body || isResting(document.activeElement);

/**
 * Gives the focus to something that does nothing by itself: a row, or what a card is called. The
 * keyboard may also go on from what leads into it; for the mouse Space has to scroll.
 */
export function restIn(place: HTMLElement, isByKey = false): void {
  const isStop = place.hasAttribute("tabindex");
  const lead = isByKey && !isStop && place.querySelector(`:is(${LEADING}):not(:disabled)`);
  const name = place.matches("li") ? null : place.querySelector(HEADINGS);
  const named = (lead || name || place) as HTMLElement;
  const isOwn = named === lead || named.hasAttribute("tabindex");
  if (!isOwn) named.tabIndex = -1;
  named.focus({ preventScroll: true });
  resting = named;
  const leave = ({ relatedTarget }: FocusEvent) => {
    // The whole window may have been left, and gives the focus back.
    if (!relatedTarget) return;
    resting = null;
    // A click on its text would take the focus from where the user is.
    if (!isOwn) named.removeAttribute("tabindex");
    named.removeEventListener("blur", leave);
  };
  named.addEventListener("blur", leave);
}

function placesAround(element: HTMLElement | null, area: HTMLElement): Place[] {
  if (!element || !area.contains(element)) return [];
  const { nextElementSibling, previousElementSibling, parentElement } = element;
  return [
    [element, nextElementSibling, previousElementSibling],
    ...placesAround(parentElement, area),
  ];
}

function heir(trail: readonly Place[]): HTMLElement | undefined {
  const from = trail.findLastIndex(([element]) => !element.isConnected);
  const [, next, previous] = trail[from] ?? [];
  const around = trail.slice(from + 1).map(([element]) => element);
  return [next, previous, ...around].find(isRow);
}

const isRow = (element: Element | null | undefined): element is HTMLElement =>
  element?.isConnected === true && element.matches(ROWS) && !element.closest("[hidden]");
