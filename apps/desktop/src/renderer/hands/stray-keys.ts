import { LEADING, restIn } from "./inherit-focus.ts";
import { UNNOTICED_MS } from "./taken-places.ts";

const FIELDS = "input:not([type=checkbox], [type=radio]), textarea, canvas";
/** What may have got the keyboard from the mouse: it does nothing at once, or answers a question. */
const ASKED = `${LEADING}, [role=tab], [role=radio], :is([role=dialog], fieldset) *`;

/** A page scrolls with them, and a closed drop-down takes another choice. */
const SCROLLS = ["ArrowUp", "ArrowDown", "PageUp", "PageDown", "Home", "End"];

/**
 * A second Enter or Space within half a second presses nothing but what the first one did, and neither
 * do the repeats of a held one: "Disable" may be "Enable" by then, or the next row's "Remove".
 */
export function ignoreStrayKeys(page: Window): void {
  let beganIn: EventTarget | null = null;
  /** The last press of Enter or Space, unless the user has gone on with something else since. */
  let last: {
    readonly name: string;
    readonly target: EventTarget;
    readonly at: number;
    readonly ctrlKey: boolean;
  } | null;
  last = null;
  /** The user has pressed something with the mouse, and no key since. */
  let isAtMouse = false;
  const forget = () => {
    last = null;
  };

  const onKey = (event: KeyboardEvent) => {
    const { key, target, repeat, ctrlKey, timeStamp: at } = event;
    if (["Shift", "Control", "Alt", "Meta"].includes(key)) return;
    const wasAtMouse = isAtMouse;
    isAtMouse = false;
    if (!(target instanceof HTMLElement)) return forget();
    const isChosen = wasAtMouse || !key.startsWith("Arrow");
    if (target.matches("select") && SCROLLS.includes(key) && isChosen) {
      event.preventDefault();
      restIn(target.closest<HTMLElement>("section, article, main") ?? target);
    }
    const isPress = key === "Enter" || (key === " " && !target.matches(FIELDS));
    if (!isPress) return forget();

    if (repeat) {
      if (target !== beganIn || !isWrittenIn(target)) swallow(event);
      return;
    }
    beganIn = target;
    const name = nameOf(target);
    const isSame = last?.target === target && last.name === name;
    // Without the Ctrl of the first one it is no slip, but the answer to what that has asked.
    const isSlip = last && !isSame && last.ctrlKey === ctrlKey && at - last.at < UNNOTICED_MS;
    if (isSlip) {
      swallow(event);
    } else if (wasAtMouse && target.matches("button") && !target.matches(ASKED)) {
      // After a press with the mouse these keys are to scroll, and nothing shows what has the focus.
      event.stopImmediatePropagation();
      restIn(target.closest<HTMLElement>("li, section, article, main") ?? target);
    } else last = { name, target, at, ctrlKey };
  };

  page.addEventListener("keydown", onKey, true);
  page.addEventListener("input", forget, true);
  page.addEventListener("pointerdown", forget, true);
  page.addEventListener(
    "click",
    ({ detail: clicks }) => {
      if (clicks > 0) isAtMouse = true;
    },
    true,
  );
}

/** Also an agent's browser, which is drawn on a canvas. */
const isWrittenIn = (target: HTMLElement): boolean => target.matches("textarea, canvas");

/** The same button may stand for another thing by now, as a switch does once it is on. */
function nameOf(control: HTMLElement | null): string {
  if (!control) return "";
  const { ariaLabel, textContent, ariaChecked } = control;
  return `${ariaLabel ?? textContent} ${ariaChecked}`;
}

export function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
