import { hasTakenPlace, UNNOTICED_MS } from "./taken-places.ts";

/** Nobody means two presses of a key that follow each other sooner. */
const BOUNCE_MS = 250;
/** As the browser counts double clicks. */
const RESTING_PIXELS = 4;

const PRESSED = "button, a, label, input, select, [role=menuitem], [role=option]";
const ROWS = "[data-row], li, tr, section, article, [role=dialog]";
/** What comes and goes by itself. */
const COMING = `:is(${ROWS}) :is(button, [role=option])`;
/** With them a closed drop-down takes another choice, and a page scrolls. */
const CHOOSES = /^(Arrow|Page|Home|End)/;
const LINES = "textarea, canvas";
const WRITTEN_IN = `input:not([type=checkbox], [type=radio]), ${LINES}`;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the place
 * of "Disable". So the second half of a double press does only what the first one did, and a click does
 * nothing on what has come there by itself just now.
 */
export function ignoreStrayPresses(page: Window): void {
  ignoreStrayKeys(page);
  const hasJustCome = watchPointer(page);
  let first: PointerEvent | null = null;
  let isFirst = isAgain(null);
  let isStray = false;
  const onPress = (event: PointerEvent) => {
    const control = closest(event, PRESSED);
    const isDouble =
      first !== null &&
      event.timeStamp - first.timeStamp < UNNOTICED_MS &&
      Math.hypot(event.clientX - first.clientX, event.clientY - first.clientY) <= RESTING_PIXELS;
    const hasCome = () =>
      control?.matches(COMING) && (hasJustCome(event) || hasTakenPlace(control, event));
    // Some are pressed again and again in one place, each time for the next.
    const isInARow = control?.matches("[data-in-a-row]");
    isStray = !isInARow && Boolean(isDouble ? !isFirst(control) : hasCome());
    if (isStray) return swallow(event);
    first = event;
    isFirst = isAgain(control);
  };
  const onMouse = (event: MouseEvent) => {
    // A key clicks without the pointer.
    if (isStray && event.detail > 0) swallow(event);
  };
  page.addEventListener("pointerdown", onPress, true);
  page.addEventListener("mousedown", onMouse, true);
  page.addEventListener("click", onMouse, true);
}

/** Answers whether what has come to lie under the resting pointer has done so only just now. */
function watchPointer(page: Window): (press: MouseEvent) => boolean {
  /** Where it was last, unless the page was scrolled since: what the user brings there is meant. */
  let place: MouseEvent | null = null;
  let aim: Element | null = null;
  let cameAt = Number.NEGATIVE_INFINITY;
  const onPointer = (event: PointerEvent) => {
    const row = closest(event, "li, tr") ?? closest(event, ROWS);
    const isMoved = place?.clientX !== event.clientX || place.clientY !== event.clientY;
    // A finger comes down anew each time.
    if (isMoved || event.pointerType === "touch") cameAt = Number.NEGATIVE_INFINITY;
    else if (row !== aim) cameAt = event.timeStamp;
    aim = row;
    place = event;
  };
  page.addEventListener("pointermove", onPointer, true);
  page.addEventListener("pointerover", onPointer, true);
  page.addEventListener("scroll", () => (place = null), true);
  return ({ timeStamp }) => timeStamp - cameAt < UNNOTICED_MS;
}

/** The same for Enter and Space, which a finger may also hold down. */
function ignoreStrayKeys(page: Window): void {
  let first: KeyboardEvent | null = null;
  let isFirst = isAgain(null);
  /** Nothing shows what has the focus from the mouse, so the keys that scroll are to scroll. */
  let isAtMouse = false;
  const onKey = (event: KeyboardEvent) => {
    const { key, target, repeat, timeStamp } = event;
    if (!(target instanceof HTMLElement)) return;
    const opened = target.closest("[role=dialog], [role=menu], [role=listbox]");
    const isSelect = target.matches("select");
    const isUnseen = isAtMouse && (isSelect || (target.matches("button") && !opened));
    isAtMouse = false;
    if (isUnseen && (isSelect ? CHOOSES : / /).test(key)) {
      target.blur();
      if (isSelect) event.preventDefault();
    } else if (key !== "Enter" && (key !== " " || target.matches(WRITTEN_IN))) {
      first = null;
    } else if (repeat) {
      if (target !== first?.target || !target.matches(LINES)) swallow(event);
    } else if (first && timeStamp - first.timeStamp < BOUNCE_MS && !isFirst(target)) {
      // Whoever knows what the first one opens answers that at once.
      if (opened?.contains(first.target as Node) !== false) swallow(event);
    } else {
      first = event;
      isFirst = isAgain(target);
    }
  };
  page.addEventListener("keydown", onKey, true);
  page.addEventListener("pointerdown", () => (isAtMouse = true), true);
  page.addEventListener("change", ({ target }) => {
    if (isAtMouse && target instanceof HTMLSelectElement) target.blur();
  });
}

/**
 * Answers whether a further press would do what the one on this control does. The same button may stand
 * for another thing by then, as a switch does once it is on, and that of a row for the next row.
 */
function isAgain(control: Element | null): (next: Element | null) => boolean {
  const nameOf = () => {
    if (!(control instanceof HTMLButtonElement)) return "";
    const { ariaLabel, textContent, ariaChecked, ariaHasPopup, ariaExpanded } = control;
    return [ariaLabel ?? textContent, ariaChecked, ariaHasPopup && ariaExpanded].join();
  };
  const name = nameOf();
  const isOfRow = control?.matches(":is(li, tr) button:not([aria-expanded])");
  return (next) => next === control && nameOf() === name && !isOfRow;
}

const closest = ({ target }: Event, selector: string): Element | null =>
  target instanceof Element ? target.closest(selector) : null;

function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
