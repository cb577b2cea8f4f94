import { padded, type XConnection } from "./connection.ts";
import type { Properties } from "./properties.ts";

export interface Rectangle {
  x: number;
  y: number;
  width: number;
  height: number;
}

export type WindowChange = "bounds" | "minimize" | "restore" | "focus" | "blur";

/** What Chromium doesn't offer for its own windows, asked of the desktop. */
export interface DesktopWindow {
  /** Takes the window off the screen. Only with `asleep` does its page stop drawing. */
  hide(asleep: boolean): void;
  /** With `inactive` the keyboard stays where it is. */
  show(options?: { inactive: boolean }): void;
  /** Gives it the keyboard where no window manager does. */
  focus(): void;
  /** Chromium does it in order with whatever else it does to the window, but refuses in full screen. */
  minimize(byChromium: () => Promise<unknown>): void;
  /** Shows this title, whatever the page calls itself. */
  keepTitle(title: string): void;
  removeFrame(): void;
  /** What it shows until Chromium has drawn: by itself the light colour of the desktop's theme. */
  setBackground(rgb: number): void;
  /** Without a window manager it holds only until another window is raised. */
  keepAbove(above: boolean): void;
  hideFromTaskbar(): void;
  showOnEveryWorkspace(): void;
  /** Shows only these parts of the window. */
  setShape(parts: Rectangle[]): void;
  onChange(listener: (change: WindowChange) => void): void;
}

const request = {
  changeWindowAttributes: 2,
  mapWindow: 8,
  unmapWindow: 10,
  configureWindow: 12,
  sendEvent: 25,
  setInputFocus: 42,
  getInputFocus: 43,
  clearArea: 61,
};
const event = {
  focusIn: 9,
  focusOut: 10,
  unmapNotify: 18,
  mapNotify: 19,
  configureNotify: 22,
  propertyNotify: 28,
  clientMessage: 33,
};
const STRUCTURE_FOCUS_AND_PROPERTIES = (1 << 17) | (1 << 21) | (1 << 22);
const TO_THE_MANAGER = (1 << 19) | (1 << 20);
/** While no window has the keyboard, the one under the pointer gets this kind of event. */
const FOR_THE_POINTER = 5;
const BACKGROUND_PIXEL = 2;
const EVENT_MASK = 0x800;
const OPAQUE = 0xff000000;
const REVERT_TO_PARENT = 2;
const NOW = 0;
const STACK_MODE = 0x40;
const ON_TOP = 0;
const ICONIC = 3;
const EVERY_WORKSPACE = 0xffffffff;
const USER_POSITION = 1;
const QUERY_EXTENSION = 98;
const SHAPE_RECTANGLES = 1;

/**
 * Without a window manager, as on a bare virtual display, the layer does for its windows what one
 * would do; `managed` tells the two apart.
 */
export function openDesktopWindow(
  x: XConnection,
  { atoms, readNumbers, readText, writeNumbers, writeText }: Properties,
  managed: boolean,
  window: number,
): DesktopWindow {
  const shapeExtension = findExtension(x, "SHAPE");
  let hidden = false;
  let sleeping = false;
  const states = new Set<number>();
  let title: string | undefined;

  const tellManager = (type: number, ...data: number[]) => {
    const head = Buffer.from([event.clientMessage, 32, 0, 0]);
    const fields = Array.from({ length: 5 }, (_, index) => data[index] ?? 0);
    x.send(request.sendEvent, 0, x.root, TO_THE_MANAGER, head, window, type, ...fields);
  };
  const writeState = (...written: number[]) =>
    writeNumbers(window, atoms._NET_WM_STATE, atoms.ATOM, written);
  const changeState = (state: number, on: boolean) => {
    if (on) states.add(state);
    else states.delete(state);
    if (!managed) return;
    tellManager(atoms._NET_WM_STATE, on ? 1 : 0, state, 0, 1);
    // Some managers take that state for another thing, and know only a workspace of this number.
    if (state === atoms._NET_WM_STATE_STICKY)
      tellManager(atoms._NET_WM_DESKTOP, EVERY_WORKSPACE, 1);
  };

  /** A manager takes a window that comes back for a new one, and may find it a better place. */
  const claimPlace = async () => {
    const [flags, ...hints] = await readNumbers(window, atoms.WM_NORMAL_HINTS);
    if (flags === undefined) return;
    const claimed = [flags | USER_POSITION, ...hints];
    writeNumbers(window, atoms.WM_NORMAL_HINTS, atoms.WM_SIZE_HINTS, claimed);
  };
  const noteMaximized = (now: number[]) => {
    for (const state of [atoms._NET_WM_STATE_MAXIMIZED_HORZ, atoms._NET_WM_STATE_MAXIMIZED_VERT]) {
      if (now.includes(state)) states.add(state);
      else states.delete(state);
    }
  };

  const hide = (asleep: boolean) => {
    hidden = true;
    sleeping = asleep;
    if (managed && asleep) void claimPlace();
    x.send(request.unmapWindow, 0, window);
    // A manager lets go of a window only when it gets this message too.
    const head = Buffer.from([event.unmapNotify, 0, 0, 0]);
    x.send(request.sendEvent, 0, x.root, TO_THE_MANAGER, head, x.root, window, 0, 0, 0, 0, 0);
    if (asleep) writeState(atoms._NET_WM_STATE_HIDDEN);
  };

  x.onEvent((message) => {
    const isShown = (message.readUInt8(0) & 0x7f) === event.mapNotify;
    // Chromium shows a new window when it is ready to, which may be after it was hidden.
    if (isShown && hidden && message.readUInt32LE(8) === window) hide(sleeping);
  });
  x.send(request.changeWindowAttributes, 0, window, EVENT_MASK, STRUCTURE_FOCUS_AND_PROPERTIES);

  return {
    hide,
    show({ inactive } = { inactive: false }) {
      hidden = false;
      sleeping = false;
      if (!managed) writeState();
      if (inactive) writeNumbers(window, atoms._NET_WM_USER_TIME, atoms.CARDINAL, [0]);
      x.send(request.mapWindow, 0, window);
      // A manager forgets the states of a window that it lets go of.
      for (const state of states) changeState(state, true);
    },
    focus() {
      // Chromium asks for it too, but over another connection: the window may not be shown by then.
      if (!managed) x.send(request.setInputFocus, REVERT_TO_PARENT, window, NOW);
    },
    minimize(byChromium) {
      if (managed) byChromium().catch(() => tellManager(atoms.WM_CHANGE_STATE, ICONIC));
      else hide(true);
    },
    keepTitle(text) {
      title = text;
      writeText(window, atoms._NET_WM_NAME, text);
    },
    removeFrame: () =>
      writeNumbers(window, atoms._MOTIF_WM_HINTS, atoms._MOTIF_WM_HINTS, [2, 0, 0, 0, 0]),
    setBackground(rgb) {
      x.send(request.changeWindowAttributes, 0, window, BACKGROUND_PIXEL, OPAQUE | rgb);
      x.send(request.clearArea, 1, window, 0, 0);
    },
    keepAbove(above) {
      changeState(atoms._NET_WM_STATE_ABOVE, above);
      if (above && !managed) x.send(request.configureWindow, 0, window, STACK_MODE, ON_TOP);
    },
    hideFromTaskbar: () => changeState(atoms._NET_WM_STATE_SKIP_TASKBAR, true),
    showOnEveryWorkspace: () => changeState(atoms._NET_WM_STATE_STICKY, true),
    async setShape(parts) {
      const code = await shapeExtension;
      if (code === undefined) return;
      const data = Buffer.alloc(parts.length * 8);
      parts.forEach((part, index) => {
        [part.x, part.y, part.width, part.height].forEach((value, field) => {
          data.writeUInt16LE(value, index * 8 + field * 2);
        });
      });
      x.send(code, SHAPE_RECTANGLES, 0, window, 0, data);
    },
    onChange(listener) {
      const propertyChanged = async (property: number, deleted: boolean) => {
        if (property === atoms._NET_WM_NAME && title !== undefined) {
          if ((await readText(window, property)) !== title) writeText(window, property, title);
        }
        // Without a manager nobody but the layer itself changes the state.
        if (property !== atoms._NET_WM_STATE || !managed) return;
        // A manager clears the state of a window that it lets go of.
        if (deleted && sleeping) return writeState(atoms._NET_WM_STATE_HIDDEN);
        const now = await readNumbers(window, property);
        if (!hidden && !deleted) noteMaximized(now);
        listener(now.includes(atoms._NET_WM_STATE_HIDDEN) ? "minimize" : "restore");
      };
      x.onEvent((message) => {
        if (message.readUInt32LE(4) !== window) return;
        const type = message.readUInt8(0) & 0x7f;
        if (type === event.configureNotify) listener("bounds");
        if (type === event.focusIn && message.readUInt8(1) !== FOR_THE_POINTER) listener("focus");
        if (type === event.focusOut) listener("blur");
        if (type === event.propertyNotify) {
          propertyChanged(message.readUInt32LE(8), message.readUInt8(16) === 1);
        }
      });
      x.ask(request.getInputFocus, 0).then((reply) => {
        if (reply.readUInt32LE(8) === window) listener("focus");
      });
    },
  };
}

/** The number that starts the requests of an extension, where the display has it. */
async function findExtension(x: XConnection, name: string) {
  const length = Buffer.alloc(4);
  length.writeUInt16LE(name.length);
  const reply = await x.ask(QUERY_EXTENSION, 0, length, padded(Buffer.from(name)));
  return reply.readUInt8(8) === 1 ? reply.readUInt8(9) : undefined;
}
