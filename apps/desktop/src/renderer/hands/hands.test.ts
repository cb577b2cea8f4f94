// @vitest-environment happy-dom
import { fireEvent } from "@testing-library/react";
import { beforeEach, expect, test, vi } from "vitest";
import { letter } from "../../shared/shortcuts.ts";
import { focusUnlessWriting } from "./focus-unless-writing.ts";
import { isChord } from "./is-chord.ts";
import { ignoreStrayPresses, isPressedAgain } from "./stray-presses.ts";
import { isFocusLost, mindWhatGoes } from "./what-goes.ts";

/** What the browser says has moved. */
const shifts = vi.hoisted(() => {
  const entries: unknown[] = [];
  globalThis.PerformanceObserver = class {
    observe() {}
    takeRecords = () => entries.splice(0);
  } as never;
  return entries;
});

vi.useFakeTimers({ toFake: ["performance", "setTimeout"] });
ignoreStrayPresses(window);
mindWhatGoes(document);

const pressed: string[] = [];

/** The buttons among it say when they are pressed. */
function show(html: string): HTMLElement[] {
  document.body.innerHTML = html;
  const buttons = [...document.querySelectorAll("button")];
  for (const button of buttons) {
    for (const type of ["click", "keydown"])
      button.addEventListener(type, () => pressed.push(button.textContent));
  }
  return buttons;
}

function click(button: HTMLElement | undefined, clientX = 10, afterMs = 300): void {
  vi.advanceTimersByTime(afterMs);
  if (!button) throw new Error("There is no such button");
  // A row may show its buttons only once the pointer has come to it.
  fireEvent.mouseMove(button.parentElement ?? button, { clientX });
  fireEvent.mouseMove(button, { clientX });
  fireEvent.pointerDown(button, { clientX });
  fireEvent.click(button, { detail: 1, clientX });
}

function press(button: HTMLElement | undefined, key: string, afterMs = 300, how = {}): void {
  vi.advanceTimersByTime(afterMs);
  button?.focus();
  if (button) fireEvent.keyDown(button, { key, ...how });
}

beforeEach(() => {
  vi.advanceTimersByTime(5000);
  pressed.length = 0;
});

test("the second half of a double click presses nothing, and the next click what it sees", () => {
  const [next, remove, close] = show(
    "<button>Next</button><button>Remove</button><button data-in-a-row>Close</button>",
  );
  click(next);
  for (const button of [next, remove]) click(button, 10, 100);
  for (const afterMs of [100, 300]) click(remove, 80, afterMs);
  for (const afterMs of [100, 100]) click(close, 90, afterMs);
  expect(pressed).toEqual(["Next", "Remove", "Remove", "Close", "Close"]);
});

test("a click does nothing on what has come there by itself within half a second", () => {
  const [first, second] = show(
    "<ul><li><button>First</button></li><li><button>Second</button></li></ul>",
  );
  const [high, low] = [new DOMRect(0, 0, 9, 40), new DOMRect(0, 40, 9, 40)];
  const slide = (hadRecentInput: boolean, previousRect = low, currentRect = high) =>
    shifts.push({
      startTime: performance.now(),
      hadRecentInput,
      sources: [{ node: first?.parentElement, previousRect, currentRect }],
    });
  slide(false);
  click(second, 20);
  click(second, 40);
  // It is in its place again, though its upper half was out of sight meanwhile.
  slide(false);
  slide(false, new DOMRect(0, 0, 9, 20), new DOMRect(0, 20, 9, 40));
  click(second, 50);
  // It comes from out of sight.
  slide(false, new DOMRect());
  click(second, 30);
  click(second, 70);
  // What the user has opened or closed moves as it should.
  slide(true);
  click(second, 60);
  // Nor does the pointer have to move.
  if (first) fireEvent.mouseOver(first, { clientX: 60 });
  click(first, 60);
  click(first, 60);
  expect(pressed).toEqual(["Second", "Second", "Second", "Second", "First"]);
});

test("a shortcut is no second press of its letter, which was just typed", () => {
  const [button] = show("<button>Archive</button>");
  const isAgain: boolean[] = [];
  button?.addEventListener("keydown", (event) => isAgain.push(isPressedAgain(event)));
  press(button, "a", 300, { code: "KeyA" });
  const archive = { code: "KeyA", ctrlKey: true, shiftKey: true };
  press(button, "A", 60, archive);
  press(button, "A", 60, archive);
  expect(isAgain).toEqual([false, false, true]);
});

test("a key that bounces or is held presses only what it did first", () => {
  const [toggle, next] = show("<button>Disable</button><button>Retire</button>");
  press(toggle, "Enter");
  press(toggle, "Enter", 50);
  press(toggle, "Enter", 50, { repeat: true });
  press(next, " ", 50);
  press(next, "Enter");
  press(next, "Enter", 300, { ctrlKey: true });
  // What Ctrl+Return asks is answered as fast as one types.
  press(toggle, "Enter", 50);
  expect(pressed).toEqual(["Disable", "Retire", "Retire", "Disable"]);
});

test("after an input method's Return comes the page's own", () => {
  const [save] = show("<button>Save</button>");
  press(save, "Enter", 300, { isComposing: true });
  press(save, "Enter", 0);
  expect(pressed).toEqual(["Save", "Save"]);
});

test.each([
  ["French", "w", "KeyZ", true],
  ["Russian", "ц", "KeyW", true],
  ["Hebrew", "'", "KeyW", true],
  ["Dvorak", ",", "KeyW", false],
  ["one-handed Dvorak", "6", "KeyW", false],
])("on a %s keyboard %s may close a tab", (_, key, code, closes) => {
  expect(isChord({ key, code, shiftKey: false }, letter("w"))).toBe(closes);
});

test("a row that goes leaves its place to the hand, and the focus to the next row", async () => {
  const [first, second] = show(
    "<ul><li id=a><button>First</button></li><li><button>Second</button></li><li>Third</li></ul>",
  );
  const rows = [...document.querySelectorAll("li")];
  await Promise.resolve();
  second?.focus();
  click(first);
  rows[0]?.remove();
  rows[1]?.remove();
  await Promise.resolve();
  const gone = () => [...document.querySelectorAll("li")].map(({ inert }) => inert);
  expect(gone()).toEqual([true, true, false]);
  expect(document.activeElement).toBe(rows[2]);
  expect(isFocusLost()).toBe(true);
  vi.advanceTimersByTime(3000);
  expect(gone()).toEqual([false]);
});

test("a row that comes back takes its place again, and another one leaves it free", async () => {
  const [button] = show("<ul><li><button>First</button></li><li>Second</li></ul>");
  const [first, second] = document.querySelectorAll("li");
  const list = second?.parentElement;
  await Promise.resolve();
  click(button, 20);
  first?.remove();
  await Promise.resolve();
  expect(button?.isConnected).toBe(false);
  second?.after(document.createElement("li"));
  await Promise.resolve();
  expect(list?.textContent).toBe("FirstSecond");
  second?.before("First, a minute ago");
  await Promise.resolve();
  expect(list?.textContent).toBe("First, a minute agoSecond");
});

async function turnButton(button: HTMLButtonElement, on: boolean): Promise<void> {
  button.disabled = !on;
  button.append("…");
  await Promise.resolve();
}

/** As the browser does to what is off. In a window behind another one it says nothing of it. */
function takeFocusAway(off: HTMLElement, isBehind: boolean): void {
  const other = document.querySelector("input");
  const keepSecret = (event: Event) => event.target === other && event.stopImmediatePropagation();
  for (const type of ["focusin", "blur"]) window.addEventListener(type, keepSecret, true);
  other?.focus();
  other?.blur();
  for (const type of ["focusin", "blur"]) window.removeEventListener(type, keepSecret, true);
  if (!isBehind) fireEvent.blur(off);
}

test("a control that was off gets the focus back, also behind another window, and holds up no answer", async () => {
  show("<button>Save</button><input><h1 tabindex='-1'>Answer</h1>");
  const [save, field, answer] = ["button", "input", "h1"].map((name) =>
    document.querySelector(name),
  );
  if (!(save instanceof HTMLButtonElement && field instanceof HTMLInputElement)) throw new Error();
  save.focus();
  for (const isBehind of [false, true]) {
    await turnButton(save, false);
    expect(isFocusLost()).toBe(true);
    takeFocusAway(save, isBehind);
    await turnButton(save, true);
    expect(document.activeElement).toBe(save);
  }

  // Who has gone on elsewhere stays there.
  await turnButton(save, false);
  takeFocusAway(save, false);
  fireEvent.pointerDown(document.body);
  await turnButton(save, true);
  expect(document.activeElement).toBe(document.body);

  field.focus();
  focusUnlessWriting(answer as HTMLElement);
  expect(document.activeElement).toBe(field);
  field.disabled = true;
  focusUnlessWriting(answer as HTMLElement);
  expect(document.activeElement).toBe(answer);
});

test("Space after a click scrolls on, also past a button whose work still runs", async () => {
  const [disable] = show("<button>Disable</button><input>");
  if (!(disable instanceof HTMLButtonElement)) throw new Error();
  disable.focus();
  click(disable);
  await turnButton(disable, false);
  takeFocusAway(disable, false);
  fireEvent.keyDown(document.body, { key: " " });
  await turnButton(disable, true);
  expect(document.activeElement).toBe(document.body);
});
