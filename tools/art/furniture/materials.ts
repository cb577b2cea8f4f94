import type { Canvas } from "../pixels/canvas.ts";
import { block, solid } from "../pixels/masks.ts";
import { type Ramp, ramp } from "../pixels/palette.ts";
import { stamp } from "../pixels/stamp.ts";

// The room is greyer and darker than its characters, so that they stand out.
export const OAK = ramp("#3a2620", "#96704c", "#b88f62", "#d2ac7c");
export const WALNUT = ramp("#26181a", "#54382e", "#704b39", "#8c6348");
export const SLATE = ramp("#1b1b29", "#34374d", "#474c66", "#606785");
export const METAL = ramp("#2b2d40", "#7f879c", "#a3abbd", "#c6ccd9");
export const ENAMEL = ramp("#3a3a4d", "#b4b6c2", "#dcdcdf", "#f2f1ec");
export const SAGE = ramp("#1e3333", "#4d7a72", "#6a9a8c", "#8db9a5");
export const LEAF = ramp("#16301f", "#2f6b42", "#478f4e", "#74b565");
export const CLAY = ramp("#3d1f1e", "#934a3c", "#b8674d", "#d58b66");
export const MUSTARD = ramp("#45301a", "#b58a3c", "#d9b257", "#f0d488");
export const DENIM = ramp("#1c2440", "#405c8c", "#587bad", "#7d9fc9");
export const GLASS = ramp("#23405c", "#6aa5cc", "#93c8e3", "#cdeaf5");
export const LINEN = ramp("#4a382e", "#cdb893", "#e8d9b6", "#f8efd6");

const letters = {
  b: DENIM,
  c: GLASS,
  d: OAK,
  e: WALNUT,
  g: LEAF,
  k: SLATE,
  q: SAGE,
  r: CLAY,
  s: METAL,
  t: LINEN,
  w: ENAMEL,
  y: MUSTARD,
};

export type Drawing = (canvas: Canvas) => void;

/** A box with its outline around the given measures. */
export function box(
  canvas: Canvas,
  x: number,
  y: number,
  w: number,
  h: number,
  material: Ramp,
): void {
  solid(canvas, block(x, y, w, h), material);
}

/** A thing of its own, with an outline. */
export function thing(canvas: Canvas, art: string, x = 1, y = 1): void {
  stamp(canvas, art, x, y, { letters });
}

/** Paint on what is already there. */
export function paint(canvas: Canvas, art: string, x: number, y: number): void {
  stamp(canvas, art, x, y, { letters, flat: true });
}
