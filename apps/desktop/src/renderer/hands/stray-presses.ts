import { isComposing } from "./is-composing.ts";
import { watchWhatComes } from "./what-comes.ts";
import { focusOwner, leaveFocus } from "./what-goes.ts";

/** Nobody means two presses that follow each other sooner. */
const BOUNCE_MS = 250;
/** As the browser counts double clicks. */
const RESTING_PIXELS = 4;

const PRESSED = "button, a, label, select, input, [role=menuitem], [role=option]";
const LINES = "textarea, canvas";
/** A hand presses there again and again: to select words, or to close one tab after the other. */
const TAKES_ALL = `input:not([type=checkbox], [type=radio]), ${LINES}, [data-in-a-row]`;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the place
 * of "Disable". So the second half of a double press does nothing, nor does a press on what has come
 * there by itself just now.
 */
export function ignoreStrayPresses(page: Window): void {
  letKeysScroll(page);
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
    isStray =
      control?.matches(TAKES_ALL) === false && (isSecond || hasJustCome(control, event.timeStamp));
    if (isStray) swallow(event);
    else last = event;
  };
  page.addEventListener("pointerdown", onPress, true);
  // A key clicks without the pointer.
  page.addEventListener("click", (event) => isStray && event.detail > 0 && swallow(event), true);
}

/** Presses of a key that has only just been pressed. */
const bounces = new WeakSet<KeyboardEvent>();

/**
 * Whether a finger holds the key down or trembles. What acts on that which then takes the place of what it
 * was aimed at, as an archived chat does, or would undo itself, counts once.
 */
export const isPressedAgain = (press: KeyboardEvent): boolean => press.repeat || bounces.has(press);

/** Enter and Space press what has the focus: for them nobody has to ask whether they are pressed again. */
function ignoreStrayKeys(page: Window): void {
  let last: { readonly keys: string; readonly press: KeyboardEvent } | null = null;
  const onKey = (press: KeyboardEvent) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, target, timeStamp } = press;
    // Ctrl and its like are pressed anew with it, and after an input method's Return comes the page's own.
    if (/^(Control|Shift|Alt|Meta)$/.test(key) || isComposing(press)) return;
    const isPress = key === "Enter" || (key === " " && !closest(press, TAKES_ALL));
    // Ctrl+Return may only ask, and Return may answer that at once.
    const keys = [isPress ? "press" : code, ctrlKey, metaKey, altKey, shiftKey].join();
    if (keys === last?.keys && timeStamp - last.press.timeStamp < BOUNCE_MS) bounces.add(press);
    const isInSameText = target === last?.press.target && closest(press, LINES) !== null;
    if (!isPressedAgain(press)) last = { keys, press };
    else if (isPress && !isInSameText) swallow(press);
  };
  page.addEventListener("keydown", onKey, true);
  // Whoever has pressed something else with the mouse meanwhile means the key.
  page.addEventListener("pointerdown", () => (last = null), true);
}

/** With them a closed drop-down takes another choice, and a page scrolls. */
const CHOOSES = /^(Arrow|Page|Home|End)/;

/** Nothing shows what has the focus from the mouse, so the keys that scroll are to scroll. */
function letKeysScroll(page: Window): void {
  let isAtMouse = false;
  const onKey = (event: KeyboardEvent) => {
    const owner = isAtMouse ? focusOwner() : null;
    isAtMouse = false;
    if (owner?.matches("button:not([role=dialog] *)") && event.key === " ") leaveFocus();
    if (!owner?.matches("select") || !CHOOSES.test(event.key)) return;
    leaveFocus();
    event.preventDefault();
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
