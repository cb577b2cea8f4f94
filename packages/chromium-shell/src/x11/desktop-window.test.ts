import { setImmediate as settle } from "node:timers/promises";
import { expect, test } from "vitest";
import type { XConnection } from "./connection.ts";
import { openDesktopWindow } from "./desktop-window.ts";
import { openProperties } from "./properties.ts";

const WINDOW = 7;
const [SEND_EVENT, PROPERTY_NOTIFY] = [25, 28];
const [FOCUS_IN, FOCUS_OUT] = [9, 10];
const [FROM_ANOTHER_WINDOW, FOR_THE_POINTER] = [3, 5];
const [USER_POSITION, PROGRAM_POSITION] = [1, 4];

/** A display that keeps one window's properties, and the states that its manager is asked for. */
async function openManagedWindow() {
  const stored = new Map<number, number[]>();
  const asked: unknown[] = [];
  const listeners: ((event: Buffer) => void)[] = [];
  let lastAtom = 0;
  const x: XConnection = {
    root: 1,
    screen: { width: 800, height: 600 },
    send: (code, _, ...words) => void (code === SEND_EVENT && asked.push(words[6])),
    ask: async () => Buffer.from(Uint32Array.of(0, 0, ++lastAtom).buffer),
    onEvent: (listener) => void listeners.push(listener),
    ended: new Promise(() => {}),
  };
  const properties = await openProperties(x);
  properties.readNumbers = async (_, property) => stored.get(property) ?? [];
  properties.writeNumbers = (_, property, __, numbers) => void stored.set(property, numbers);
  const window = openDesktopWindow(x, properties, true, WINDOW);
  const changes: string[] = [];
  window.onChange((change) => changes.push(change));
  const tell = (...event: number[]) => {
    for (const listener of listeners) listener(Buffer.from(Uint32Array.from(event).buffer));
    return settle();
  };

  const { atoms } = properties;
  const setStates = (...states: number[]) => {
    stored.set(atoms._NET_WM_STATE, states);
    return tell(PROPERTY_NOTIFY, WINDOW, atoms._NET_WM_STATE, 0, 0);
  };
  return { window, atoms, stored, asked, changes, tell, setStates };
}

test("a hidden window asks its manager for the place and the size that it had", async () => {
  const { window, atoms, stored, asked, setStates } = await openManagedWindow();
  const maximized = [atoms._NET_WM_STATE_MAXIMIZED_HORZ, atoms._NET_WM_STATE_MAXIMIZED_VERT];
  stored.set(atoms.WM_NORMAL_HINTS, [PROGRAM_POSITION, 10, 10]);
  await setStates(...maximized);
  window.hide(true);
  await setStates();
  expect(stored.get(atoms.WM_NORMAL_HINTS)).toEqual([PROGRAM_POSITION | USER_POSITION, 10, 10]);
  asked.length = 0;
  window.show();
  expect(asked).toEqual(maximized);

  await setStates();
  window.hide(true);
  asked.length = 0;
  window.show();
  expect(asked).toEqual([]);
});

test("a window under the pointer has no focus while nobody has the keyboard", async () => {
  const { changes, tell } = await openManagedWindow();
  await tell(FOCUS_IN | (FROM_ANOTHER_WINDOW << 8), WINDOW, 0);
  await tell(FOCUS_OUT | (FROM_ANOTHER_WINDOW << 8), WINDOW, 0);
  await tell(FOCUS_IN | (FOR_THE_POINTER << 8), WINDOW, 0);
  expect(changes).toEqual(["focus", "blur"]);
});
