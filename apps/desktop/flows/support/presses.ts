import { setTimeout as sleep } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";

/** Between the presses of somebody quick. */
export const PACE_MS = 300;

/** Has the page note what it hears of the pointer and the focus, also after it is loaded anew. */
export async function notePresses(page: Page): Promise<void> {
  await page.addInitScript(listen);
  // Should it be loading anew just now, it has heard of this already.
  await page.evaluate(listen).catch(() => {});
}

/**
 * A test presses before anybody could have seen what it presses. So a key waits for the pace of a hand,
 * and a click until the page has held still for a moment, also what lies under the resting pointer.
 * Each presses once. What `keyboard.down` and `page.mouse` press comes as it is.
 */
export function keepPace(page: Page): void {
  const locators: Locator = Object.getPrototypeOf(page.locator("body"));
  keepKeysApart(page.keyboard);
  if (arePaced) return;
  arePaced = true;
  // Locators have their own way to the keyboard.
  keepKeysApart(locators);
  const { click } = locators;
  locators.click = async function (this: Locator, options) {
    await this.waitFor(options);
    // The page may just be loading anew.
    await sleep(await this.evaluate(seenIn).catch(() => 0));
    await click.call(this, options);
  };
}

let arePaced = false;
let lastKeyAt = 0;

function keepKeysApart<Presser extends Pick<Locator, "press">>(presser: Presser): void {
  const { press } = presser;
  presser.press = async function (this: Presser, key, options) {
    if (["Enter", "Space", " "].includes(key)) {
      await sleep(Math.max(0, lastKeyAt + PACE_MS - Date.now()));
    }
    await press.call(this, key, options);
    lastKeyAt = Date.now();
  };
}

/** Runs in the page: the milliseconds until a hand has seen what lies there now. */
const seenIn = (element: Element): number =>
  Math.max(0, Reflect.get(window, "cameAt")(element) + 510 - new Event("now").timeStamp);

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
  let movedAt = Number.NEGATIVE_INFINITY;
  const noteMoves = (moves: PerformanceEntryList) => {
    for (const move of moves) if (!Reflect.get(move, "hadRecentInput")) movedAt = move.startTime;
    return movedAt;
  };
  const moves = new PerformanceObserver((list) => noteMoves(list.getEntries()));
  // Also those of before this ran.
  moves.observe({ type: "layout-shift", buffered: true });
  /** The last press, or when something else came to lie under the resting pointer. */
  let hand = { clientX: 0, clientY: 0, timeStamp: 0 };
  const follow = ({ type, clientX, clientY, timeStamp }: PointerEvent) => {
    const isResting = Math.hypot(clientX - hand.clientX, clientY - hand.clientY) < 1;
    const isSeen = type === "pointerover" && !isResting;
    hand = { clientX, clientY, timeStamp: isSeen ? 0 : timeStamp };
  };
  addEventListener("pointerover", follow, true);
  addEventListener("pointerdown", follow, true);
  Reflect.set(window, "cameAt", (element: Element) => {
    const isAtHand = element.contains(document.elementFromPoint(hand.clientX, hand.clientY));
    return Math.max(noteMoves(moves.takeRecords()), isAtHand ? hand.timeStamp : 0);
  });
  const heard =
    "pointerdown mousedown pointerup mouseup click pointercancel dragstart focusin blur";
  for (const type of heard.split(" ")) addEventListener(type, note, true);
}
