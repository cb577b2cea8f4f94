import { focusOwner, LISTS, leaveFocus, ROWS } from "./what-goes.ts";

/** Nobody means two presses that follow each other sooner. */
const BOUNCE_MS = 250;
/** Who presses something later than this after a change has seen it. */
export const UNNOTICED_MS = 500;
/** As the browser counts double clicks. */
const RESTING_PIXELS = 4;

/** A text whose end stays in sight as it grows. */
const SCROLLS_ITSELF = "[data-keeps-end]";
const PRESSED = "button, a, label, select, input, [role=menuitem], [role=option]";
const LINES = "textarea, canvas";
/** A hand presses there again and again: to select words, or to close one tab after the other. */
const TAKES_ALL = `input:not([type=checkbox], [type=radio]), ${LINES}, [data-in-a-row]`;
/** With them a closed drop-down takes another choice, and a page scrolls. */
const CHOOSES = /^(Arrow|Page|Home|End)/;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the place
 * of "Disable". So the second half of a double press does nothing, nor does a press on what has come
 * there by itself just now.
 */
export function ignoreStrayPresses(page: Window): void {
  noteBounces(page);
  ignoreStrayKeys(page);
  const hasJustCome = watchWhatComes(page);
  let last: PointerEvent | null = null;
  let isStray = false;
  const onPress = (event: PointerEvent) => {
    const control = closest(event, PRESSED);
    const isSecond =
      last !== null &&
      event.timeStamp - last.timeStamp < BOUNCE_MS &&
      Math.hypot(event.clientX - last.clientX, event.clientY - last.clientY) <= RESTING_PIXELS;
    isStray = control?.matches(TAKES_ALL) === false && (isSecond || hasJustCome(control, event));
    if (isStray) swallow(event);
    else last = event;
  };
  page.addEventListener("pointerdown", onPress, true);
  // A key clicks without the pointer.
  page.addEventListener("click", (event) => isStray && event.detail > 0 && swallow(event), true);
}

/** Answers whether something else was to be seen there half a second ago, without the user's doing. */
function watchWhatComes(page: Window): (control: Element, press: MouseEvent) => boolean {
  let slides: Shift[] = [];
  const note = (shifts: PerformanceEntryList) => {
    slides = [...slides, ...(shifts as Shift[])].slice(-50);
  };
  const browser = new PerformanceObserver((list) => note(list.getEntries()));
  browser.observe({ type: "layout-shift" });

  /** Where the pointer was last, unless the page was scrolled since: what the user brings there is meant. */
  let place: MouseEvent | null = null;
  let aim: Element | null = null;
  /** When another row came to lie under the resting pointer, to which it may then show its buttons. */
  let cameAt = Number.NEGATIVE_INFINITY;
  const onMove = (event: MouseEvent) => {
    const under = closest(event, ROWS);
    const hasMoved = place?.clientX !== event.clientX || place.clientY !== event.clientY;
    place = event;
    if (!under || (!hasMoved && under.contains(aim))) return;
    cameAt = hasMoved ? Number.NEGATIVE_INFINITY : event.timeStamp;
    aim = under;
  };
  page.addEventListener("mouseover", onMove, true);
  page.addEventListener("mousemove", onMove, true);
  const onScroll = ({ target }: Event) => {
    if (!(target as Element).matches?.(SCROLLS_ITSELF)) place = null;
  };
  page.addEventListener("scroll", onScroll, true);

  return (control, { timeStamp }) => {
    note(browser.takeRecords());
    // What stands in no row comes and goes with the user's own work.
    if (!control.closest(ROWS)) return false;
    let way = 0;
    for (const { hadRecentInput, startTime, sources } of slides) {
      if (hadRecentInput || timeStamp - startTime > UNNOTICED_MS) continue;
      const rows = sources.filter(({ node }) => node && movesWith(node, control));
      const row = rows.findLast(isInSight) ?? rows.at(-1);
      if (row) way += wayOf(row);
    }
    return timeStamp - cameAt < UNNOTICED_MS || Math.abs(way) > control.clientHeight / 2;
  };
}

interface Shift extends PerformanceEntry {
  /** It follows from what the user has just pressed or typed. */
  readonly hadRecentInput: boolean;
  readonly sources: readonly Moved[];
}

/** The browser measures only the part of it that is in sight. */
interface Moved {
  readonly node: Node | null;
  readonly previousRect: DOMRectReadOnly;
  readonly currentRect: DOMRectReadOnly;
}

const isInSight = ({ previousRect, currentRect }: Moved): boolean =>
  previousRect.height > 0 && currentRect.height > 0;

/** An edge that was out of sight seems to have moved less than the other one. */
function wayOf(moved: Moved): number {
  const { previousRect, currentRect } = moved;
  // It has come or gone as a whole.
  if (!isInSight(moved)) return previousRect.height + currentRect.height;
  const top = currentRect.top - previousRect.top;
  const bottom = currentRect.bottom - previousRect.bottom;
  return Math.abs(top) > Math.abs(bottom) ? top : bottom;
}

/** Of a list the browser names only the first five rows that have moved: those below moved with them. */
function movesWith(node: Node, control: Element): boolean {
  const whole = node.parentElement?.matches(LISTS) ? node.parentElement : node;
  const isAbove = node.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_PRECEDING;
  return whole.contains(control) && !isAbove;
}

/** Presses of a key that has only just been pressed. */
const bounces = new WeakSet<KeyboardEvent>();

/**
 * Whether a finger holds the key down or trembles. What acts on that which then takes the place of what it
 * was aimed at, as an archived chat does, or would undo itself, counts once.
 */
export const isPressedAgain = (press: KeyboardEvent): boolean => press.repeat || bounces.has(press);

function noteBounces(page: Window): void {
  let last = { chord: "", timeStamp: 0 };
  const onKey = (event: KeyboardEvent) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, timeStamp } = event;
    // They are pressed anew with it.
    if (/^(Control|Shift|Alt|Meta)$/.test(key)) return;
    const chord = [code, ctrlKey, metaKey, altKey, shiftKey].join();
    if (chord === last.chord && timeStamp - last.timeStamp < BOUNCE_MS) bounces.add(event);
    else last = { chord, timeStamp };
  };
  page.addEventListener("keydown", onKey, true);
}

/** The same for Enter and Space, which a finger may also hold down. */
function ignoreStrayKeys(page: Window): void {
  let first: KeyboardEvent | null = null;
  /** Nothing shows what has the focus from the mouse, so the keys that scroll are to scroll. */
  let isAtMouse = false;
  const onKey = (event: KeyboardEvent) => {
    const { key, target, repeat, ctrlKey, metaKey, timeStamp } = event;
    if (!(target instanceof HTMLElement)) return;
    const owner = focusOwner();
    const isSelect = owner?.matches("select");
    const isUnseen = isAtMouse && owner?.matches("select, button:not([role=dialog] *)");
    isAtMouse = false;
    if (isUnseen && (isSelect ? CHOOSES : / /).test(key)) {
      leaveFocus();
      if (isSelect) event.preventDefault();
    } else if (key !== "Enter" && (key !== " " || target.matches(TAKES_ALL))) {
      first = null;
    } else if (target === first?.target && target.matches(LINES)) {
      // The same text goes on.
    } else if (repeat || (first && timeStamp - first.timeStamp < BOUNCE_MS)) {
      swallow(event);
    } else {
      // Ctrl+Return only asks, and Return may answer that at once.
      first = ctrlKey || metaKey ? null : event;
    }
  };
  page.addEventListener("keydown", onKey, true);
  page.addEventListener("pointerdown", () => (isAtMouse = true), true);
  page.addEventListener("change", ({ target }) => {
    if (isAtMouse && target instanceof HTMLSelectElement) target.blur();
  });
}

const closest = ({ target }: Event, selector: string): Element | null =>
  target instanceof Element ? target.closest(selector) : null;

function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
