import { setImmediate as settle } from "node:timers/promises";
import { expect, test } from "vitest";
import type { XConnection } from "./connection.ts";
import { openDesktopWindow } from "./desktop-window.ts";
import { openProperties } from "./properties.ts";

const WINDOW = 7;
const [SEND_EVENT, PROPERTY_NOTIFY] = [25, 28];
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
  window.onChange(() => {});

  const { atoms } = properties;
  const setStates = (...states: number[]) => {
    stored.set(atoms._NET_WM_STATE, states);
    const event = Uint32Array.of(PROPERTY_NOTIFY, WINDOW, atoms._NET_WM_STATE, 0, 0);
    for (const listener of listeners) listener(Buffer.from(event.buffer));
    return settle();
  };
  return { window, atoms, stored, asked, setStates };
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
