import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";

/** Has the page note what it hears of the pointer and the focus, also after it is loaded anew. */
export async function notePresses(page: Page): Promise<void> {
  await page.addInitScript(listen);
  // Should it be loading anew just now, it has heard of this already.
  await page.evaluate(listen).catch(() => {});
}

/**
 * A test presses faster than anybody sees where the focus has gone, and the application takes a second
 * Enter or Space within half a second for a slip. So another key is touched before each, as by somebody
 * who goes there. What `keyboard.down` presses comes as it is.
 */
export function pressDeliberately(page: Page): void {
  makeDeliberate(page.keyboard, () => page);
  // Locators have their own way to the keyboard.
  const locators: Locator = Object.getPrototypeOf(page.locator("body"));
  if (!areDeliberate) {
    makeDeliberate(locators, (locator) => locator.page());
    clickUntilHeard(locators);
  }
  areDeliberate = true;
}

let areDeliberate = false;

function makeDeliberate<Presser extends Pick<Locator, "press">>(
  presser: Presser,
  pageOf: (presser: Presser) => Page,
): void {
  const { press } = presser;
  presser.press = async function (this: Presser, key, options) {
    if (["Enter", "Space", " "].includes(key)) await pageOf(this).keyboard.press("ScrollLock");
    await press.call(this, key, options);
  };
}

/**
 * A test also clicks on what has only just come to its place, where the application takes no click yet.
 * As people do, it then clicks again. What `page.mouse` presses comes as it is.
 */
function clickUntilHeard(locators: Locator): void {
  const { click } = locators;
  locators.click = async function (this: Locator, options) {
    await click.call(this, options);
    // The page may have gone with the click.
    const isIgnored = this.page().evaluate(() => Reflect.get(window, "isClickIgnored") === true);
    if (!(await isIgnored.catch(() => false))) return;
    await sleep(600);
    await click.call(this, options);
  };
}

/** The latest of it, which tells what became of a click without effect. */
export const readPresses = (page: Page): Promise<string> =>
  page.evaluate(() => Reflect.get(window, "presses").join("\n"));

/** Runs in the page. */
function listen(): void {
  const presses: string[] = [];
  Reflect.set(window, "presses", presses);
  let pressed: Element | undefined;
  let place: DOMRect | undefined;

  const named = (target: unknown) =>
    target instanceof Element
      ? `${target.localName} "${(target.ariaLabel ?? target.textContent).slice(0, 40)}"`
      : "the page";

  const becameOfPressed = () => {
    if (!pressed || !place) return "";
    if (!pressed.isConnected) return "; what was pressed is gone";
    const { x, y } = pressed.getBoundingClientRect();
    const hasMoved = x !== place.x || y !== place.y;
    return hasMoved ? `; what was pressed has moved by ${x - place.x}, ${y - place.y}` : "";
  };

  const note = (event: Event) => {
    const { type, target, timeStamp } = event;
    let text = `${Math.round(timeStamp)} ms: ${type} on ${named(target)}`;
    if (event instanceof MouseEvent) {
      const top = document.elementFromPoint(event.clientX, event.clientY);
      text += ` at ${event.clientX}, ${event.clientY}`;
      if (top !== target) text += `, where ${named(top)} lies`;
      text += becameOfPressed();
    }
    if (type === "pointerdown" && target instanceof Element) {
      pressed = target;
      place = target.getBoundingClientRect();
    }
    presses.push(text);
    if (presses.length > 20) presses.shift();
  };
  // The application stops what it ignores at the window.
  const setIgnored = (isIgnored: boolean) => () => Reflect.set(window, "isClickIgnored", isIgnored);
  addEventListener("click", setIgnored(true), true);
  document.addEventListener("click", setIgnored(false), true);
  const heard =
    "pointerdown mousedown pointerup mouseup click pointercancel dragstart focusin blur";
  for (const type of heard.split(" ")) addEventListener(type, note, true);
}
