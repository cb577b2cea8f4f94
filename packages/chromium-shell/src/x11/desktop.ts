import { setTimeout as sleep } from "node:timers/promises";
import type { KnownScreen } from "../screen.ts";
import { connectToDisplay, type XConnection } from "./connection.ts";
import { type DesktopWindow, openDesktopWindow } from "./desktop-window.ts";
import { openProperties, words } from "./properties.ts";

export interface Desktop {
  /** Whether a window manager runs: a bare virtual display has none, and no programs of a desktop. */
  managed: boolean;
  /** All displays as one, for as long as no window of Chromium tells them apart. */
  screen: KnownScreen;
  /** Waits for the window whose class holds the given text, until it is `closed`. */
  findWindow(className: string, closed: Promise<void>): Promise<DesktopWindow>;
  /** What the screen shows now: four bytes for each pixel, blue first. */
  picture(): Promise<{ width: number; height: number; bitmap: Buffer }>;
  readonly ended: Promise<unknown>;
}

const QUERY_TREE = 15;
const SET_INPUT_FOCUS = 42;
const GET_IMAGE = 73;
const ALL_PLANES = 0xffffffff;
const [FOCUS_IN, FOCUS_OUT, DESTROY_NOTIFY] = [9, 10, 17];
const TO_AN_ANCESTOR = 0;
const REVERT_TO_PARENT = 2;
const FIND_PAUSE_MS = 25;

export async function openDesktop(display: string): Promise<Desktop> {
  const x = await connectToDisplay(display);
  const properties = await openProperties(x);
  const { atoms, readNumbers, readText } = properties;
  const managed = (await readNumbers(x.root, atoms._NET_SUPPORTING_WM_CHECK)).length > 0;
  const { width, height } = x.screen;
  const [availLeft = 0, availTop = 0, availWidth = width, availHeight = height] = await readNumbers(
    x.root,
    atoms._NET_WORKAREA,
  );
  const keepKeyboard = managed ? () => {} : returnKeyboard(x);

  const listWindows = async () => {
    const tree = await x.ask(QUERY_TREE, 0, x.root);
    return [...(await readNumbers(x.root, atoms._NET_CLIENT_LIST)), ...words(tree.subarray(32))];
  };

  return {
    managed,
    screen: {
      id: "0",
      isPrimary: true,
      devicePixelRatio: 1,
      left: 0,
      top: 0,
      width,
      height,
      availLeft,
      availTop,
      availWidth,
      availHeight,
    },
    ended: x.ended,
    async findWindow(className, closed) {
      let isOver = false;
      closed.then(() => {
        isOver = true;
      });
      while (!isOver) {
        for (const window of await listWindows()) {
          if ((await readText(window, atoms.WM_CLASS)).includes(className)) {
            keepKeyboard(window);
            return openDesktopWindow(x, properties, managed, window);
          }
        }
        await sleep(FIND_PAUSE_MS);
      }
      throw new Error("The window has been closed");
    },
    async picture() {
      const size = Buffer.alloc(4);
      size.writeUInt16LE(width);
      size.writeUInt16LE(height, 2);
      const reply = await x.ask(GET_IMAGE, 2, x.root, 0, size, ALL_PLANES);
      return { width, height, bitmap: reply.subarray(32, 32 + width * height * 4) };
    },
  };
}

/**
 * Where no window manager does it: when the window goes that has the keyboard, as an answered box, the
 * one that had it before gets it back.
 */
function returnKeyboard(x: XConnection): (window: number) => void {
  /** The last one to have it is the last. */
  const windows = new Set<number>();
  x.onEvent((message) => {
    const type = message.readUInt8(0) & 0x7f;
    const window = message.readUInt32LE(4);
    if (!windows.has(window)) return;
    if (type === FOCUS_IN || type === DESTROY_NOTIFY) windows.delete(window);
    if (type === FOCUS_IN) windows.add(window);
    if (type !== FOCUS_OUT || message.readUInt8(1) !== TO_AN_ANCESTOR) return;
    // A hidden one doesn't take it, so it stays with the last that can be seen.
    for (const other of windows) {
      if (other !== window) x.send(SET_INPUT_FOCUS, REVERT_TO_PARENT, other, 0);
    }
  });
  return (window) => void windows.add(window);
}
