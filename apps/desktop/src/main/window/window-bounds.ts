import type { BrowserWindow, Display, Size } from "electron";

/** On Linux the desktop puts a title bar on top of a window, which its height doesn't count. */
const titleBarHeight = () => (process.platform === "linux" ? 40 : 0);

const fitting = ({ width, height }: Size, displays: readonly Display[]): Size => ({
  width: Math.min(width, ...displays.map(({ workAreaSize }) => workAreaSize.width)),
  height: Math.min(
    height,
    ...displays.map(({ workAreaSize }) => workAreaSize.height - titleBarHeight()),
  ),
});

/**
 * At 200 % a display may be smaller than what the window would like to have at least. And Windows lets
 * it stick out of the display that it opens on, with the message box at its lower end.
 */
export function sizeOn(displays: readonly Display[]) {
  const primary = displays.filter(({ bounds }) => bounds.x === 0 && bounds.y === 0);
  const least = fitting({ width: 800, height: 600 }, displays);
  return {
    ...fitting({ width: 1200, height: 800 }, primary),
    minWidth: least.width,
    minHeight: least.height,
  };
}

/** So much of a window may lie outside its display by design, such as an invisible border. */
const EDGE = 16;

/**
 * Systems move visible windows from a display that is unplugged, but none in the tray. On a smaller
 * display, the message box at the window's lower end would be out of sight.
 */
export function bringOntoDisplay(window: BrowserWindow, displays: readonly Display[]): void {
  const { x, y, width, height } = window.getBounds();
  const displayAt = (left: number, top: number) =>
    displays.find(
      ({ bounds }) =>
        left >= bounds.x &&
        left < bounds.x + bounds.width &&
        top >= bounds.y &&
        top < bounds.y + bounds.height,
    );
  const middle = x + width / 2;
  const atTop = displayAt(middle, y + EDGE);
  const display = atTop ?? displays[0];
  if (!display || (atTop && displayAt(middle, y + height - EDGE))) return;
  const { workArea } = display;
  const size = fitting({ width, height }, [display]);
  const into = (at: number, start: number, room: number) =>
    Math.max(start, Math.min(at, start + room));
  window.setBounds({
    ...size,
    x: into(x, workArea.x, workArea.width - size.width),
    y: into(y, workArea.y, workArea.height - size.height - titleBarHeight()),
  });
}
