import type { Canvas } from "./canvas.ts";
import type { Ramp } from "./palette.ts";

/** Whether a pixel belongs to a form. Forms are measured between pixels: x = 32 parts 31 from 32. */
export type Mask = (x: number, y: number) => boolean;
export type Point = readonly [x: number, y: number];

/** A power above 2 fills the corners out, towards a rounded box. */
export function oval(cx: number, cy: number, rx: number, ry: number, power = 2): Mask {
  return (x, y) => {
    const across = Math.abs(x + 0.5 - cx) / rx;
    const down = Math.abs(y + 0.5 - cy) / ry;
    return across <= 1 && down <= 1 && across ** power + down ** power <= 1;
  };
}

export function block(left: number, top: number, width: number, height: number): Mask {
  return (x, y) => x >= left && x < left + width && y >= top && y < top + height;
}

/** A line through the points, with round ends. */
export function stroke(radius: number, ...points: Point[]): Mask {
  return both(near(points, radius), (x, y) =>
    points.some((to, i) => distance([x + 0.5, y + 0.5], points[i - 1] ?? to, to) <= radius),
  );
}

/** A polygon, grown by the radius so that its corners are round. */
export function polygon(radius: number, first: Point, ...others: Point[]): Mask {
  const points = [first, ...others];
  const within: Mask = (x, y) => {
    const crossings = points.filter(([ax, ay], i) => {
      const [bx, by] = points[i + 1] ?? first;
      const spans = ay > y + 0.5 !== by > y + 0.5;
      return spans && x + 0.5 < ax + ((y + 0.5 - ay) / (by - ay)) * (bx - ax);
    });
    return crossings.length % 2 === 1;
  };
  return union(both(near(points, 0), within), stroke(radius, ...points, first));
}

export function union(...masks: Mask[]): Mask {
  return (x, y) => masks.some((mask) => mask(x, y));
}

export function both(a: Mask, b: Mask): Mask {
  return (x, y) => a(x, y) && b(x, y);
}

export function without(a: Mask, b: Mask): Mask {
  return (x, y) => a(x, y) && !b(x, y);
}

export function rows(from: number, to: number): Mask {
  return (_, y) => y >= from && y <= to;
}

/** One pixel larger on every side. */
export function grown(mask: Mask): Mask {
  return (x, y) => mask(x, y) || neighbours(mask, x, y) > 0;
}

/** The pixels of a form on a canvas, without the single ones that a curve leaves sticking out. */
export function traced(canvas: Canvas, form: Mask): Mask {
  const raw = sampled(canvas, form);
  return (x, y) => raw(x, y) && neighbours(raw, x, y) > 1;
}

/** Draws a form with its outline, lit from the upper left. A deeper shade makes it rounder. */
export function solid(canvas: Canvas, form: Mask, ramp: Ramp, depth = 1): void {
  const mask = traced(canvas, form);
  const rim = Math.ceil(depth / 2);
  canvas.fill((x, y) => {
    if (!mask(x, y)) return neighbours(mask, x, y) > 0 && ramp.outline;
    if (!mask(x + Math.max(1, depth - 1), y + depth) || !mask(x, y + rim)) return ramp.shade;
    return mask(x - rim, y - rim) ? ramp.base : ramp.light;
  });
}

/** Gives a part of what is drawn another material, and keeps its light and shade. */
export function dye(canvas: Canvas, mask: Mask, from: Ramp, to: Ramp): void {
  const tones = new Map([
    [from.shade, to.shade],
    [from.base, to.base],
    [from.light, to.light],
  ]);
  canvas.fill((x, y) => mask(x, y) && tones.get(canvas.get(x, y) ?? ""));
}

function sampled({ width, height }: Canvas, form: Mask): Mask {
  const inside = new Uint8Array(width * height);
  for (let i = 0; i < inside.length; i++) inside[i] = +form(i % width, Math.floor(i / width));
  return (x, y) => x >= 0 && x < width && y >= 0 && y < height && inside[y * width + x] === 1;
}

/** The box around the points, which spares most pixels the exact question. */
function near(points: readonly Point[], radius: number): Mask {
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)];
  const [left, top] = [Math.min(...xs) - radius - 1, Math.min(...ys) - radius - 1];
  return block(left, top, Math.max(...xs) + radius + 1 - left, Math.max(...ys) + radius + 1 - top);
}

function neighbours(mask: Mask, x: number, y: number): number {
  return +mask(x - 1, y) + +mask(x + 1, y) + +mask(x, y - 1) + +mask(x, y + 1);
}

function distance([x, y]: Point, [ax, ay]: Point, [bx, by]: Point): number {
  const along =
    ((x - ax) * (bx - ax) + (y - ay) * (by - ay)) / ((bx - ax) ** 2 + (by - ay) ** 2 || 1);
  const part = Math.min(1, Math.max(0, along));
  return Math.hypot(x - ax - part * (bx - ax), y - ay - part * (by - ay));
}
