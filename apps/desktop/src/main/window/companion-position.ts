import type { Point, Rectangle } from "electron";

const CHARACTER_SIZE = 88;
const PADDING = 16;
export const COMPANION_WINDOW_SIZE = CHARACTER_SIZE + 2 * PADDING;
const MIN_OVERLAP = 40;
const MARGIN = 24;

export function defaultCorner({ x, y, width, height }: Rectangle): Point {
  const inset = COMPANION_WINDOW_SIZE + MARGIN;
  return { x: x + width - inset, y: y + height - inset };
}

/** A place that can't be reached any more, as after a display was unplugged, becomes the middle of the first one. */
export function clampToVisible(position: Point, displays: readonly Rectangle[]): Point {
  const [first] = displays;
  const shows = ({ x, y, width, height }: Rectangle) =>
    overlap(position.x, x, width) >= MIN_OVERLAP && overlap(position.y, y, height) >= MIN_OVERLAP;
  const { x, y } =
    !first || displays.some(shows)
      ? position
      : {
          x: first.x + (first.width - COMPANION_WINDOW_SIZE) / 2,
          y: first.y + (first.height - COMPANION_WINDOW_SIZE) / 2,
        };
  // Electron takes only whole numbers for a window's place.
  return { x: Math.round(x), y: Math.round(y) };
}

const overlap = (from: number, displayFrom: number, displayLength: number) =>
  Math.min(from + COMPANION_WINDOW_SIZE, displayFrom + displayLength) - Math.max(from, displayFrom);
