import type { Canvas } from "./canvas.ts";
import { MATERIALS, type Ramp } from "./palette.ts";

/*
 * A stamp is a small drawing in letters, one for each pixel: "." is empty, a small letter is a
 * material of the palette, and its capital is that material in the shade. The outline and the light
 * on the edges are added here, after any mirroring, so that the light never changes sides.
 */

interface StampOptions {
  /** Materials of this use, beside those of the palette or in their place. */
  readonly letters?: Readonly<Record<string, Ramp>>;
  readonly mirrored?: boolean;
  /** Painted onto a surface: no outline and no lit edges. */
  readonly flat?: boolean;
}

export function stamp(
  canvas: Canvas,
  art: string,
  left: number,
  top: number,
  options: StampOptions = {},
): void {
  const lines = linesOf(options.mirrored ? mirrored(art) : art);
  const width = widthOf(art);
  const letters = { ...MATERIALS, ...options.letters };
  const materialAt = (x: number, y: number) => {
    const letter = lines[y]?.[x] ?? ".";
    const material = letters[letter.toLowerCase()];
    if (!material && letter !== ".") throw new Error(`No material "${letter}" in:${art}`);
    return material;
  };

  for (let y = -1; y <= lines.length; y++) {
    for (let x = -1; x <= width; x++) {
      const material = materialAt(x, y);
      const [above, before] = [materialAt(x, y - 1), materialAt(x - 1, y)];
      const [below, after] = [materialAt(x, y + 1), materialAt(x + 1, y)];
      if (!material) {
        const beside = below ?? above ?? before ?? after;
        if (beside?.outline && !options.flat) canvas.set(left + x, top + y, beside.outline);
        continue;
      }
      const shaded = /[A-Z]/.test(lines[y]?.[x] ?? "");
      const lit = options.flat ? 0 : +!above + +!before - +!below - +!after;
      const tone = shaded || lit < 0 ? "shade" : lit > 0 ? "light" : "base";
      canvas.set(left + x, top + y, material[tone]);
    }
  }
}

/** A stamp with its middle at x. */
export function stampCentred(
  canvas: Canvas,
  art: string,
  x: number,
  top: number,
  options?: StampOptions,
): void {
  stamp(canvas, art, Math.round(x - widthOf(art) / 2), top, options);
}

/** A whole stamp from its left half. */
export function halves(left: string): string {
  return linesOf(left)
    .map((line) => line + mirrored(line))
    .join(" ");
}

export function mirrored(art: string): string {
  return linesOf(art)
    .map((line) => [...line].reverse().join(""))
    .join(" ");
}

function widthOf(art: string): number {
  return Math.max(...linesOf(art).map((line) => line.length));
}

export function heightOf(art: string): number {
  return linesOf(art).length;
}

function linesOf(art: string): string[] {
  const lines = art.trim().split(/\s+/);
  const width = Math.max(...lines.map((line) => line.length));
  return lines.map((line) => line.padEnd(width, "."));
}
