import { setTimeout as sleep } from "node:timers/promises";
import { connectToDisplay } from "./connection.ts";
import { type DesktopWindow, openDesktopWindow } from "./desktop-window.ts";
import { openProperties, words } from "./properties.ts";

export interface Desktop {
  /** Whether a window manager runs: a bare virtual display has none, and no programs of a desktop. */
  managed: boolean;
  /** Waits for the window whose class holds the given text, until `ended`. */
  findWindow(className: string, ended: Promise<void>): Promise<DesktopWindow>;
  /** What the screen shows now: four bytes for each pixel, blue first. */
  picture(): Promise<{ width: number; height: number; bitmap: Buffer }>;
}

const QUERY_TREE = 15;
const GET_IMAGE = 73;
const ALL_PLANES = 0xffffffff;
const FIND_PAUSE_MS = 25;

export async function openDesktop(display: string): Promise<Desktop> {
  const x = await connectToDisplay(display);
  const properties = await openProperties(x);
  const { atoms, readNumbers, readText } = properties;
  const managed = (await readNumbers(x.root, atoms._NET_SUPPORTING_WM_CHECK)).length > 0;

  const listWindows = async () => {
    const tree = await x.ask(QUERY_TREE, 0, x.root);
    return [...(await readNumbers(x.root, atoms._NET_CLIENT_LIST)), ...words(tree.subarray(32))];
  };

  return {
    managed,
    async findWindow(className, ended) {
      let isOver = false;
      ended.then(() => {
        isOver = true;
      });
      while (!isOver) {
        for (const window of await listWindows()) {
          if ((await readText(window, atoms.WM_CLASS)).includes(className)) {
            return openDesktopWindow(x, properties, managed, window);
          }
        }
        await sleep(FIND_PAUSE_MS);
      }
      throw new Error("The window's browser has ended");
    },
    async picture() {
      const { width, height } = x.screen;
      const size = Buffer.alloc(4);
      size.writeUInt16LE(width);
      size.writeUInt16LE(height, 2);
      const reply = await x.ask(GET_IMAGE, 2, x.root, 0, size, ALL_PLANES);
      return { width, height, bitmap: reply.subarray(32, 32 + width * height * 4) };
    },
  };
}
