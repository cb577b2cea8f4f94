import { PNG } from "pngjs";

/** "#rrggbb". A pixel has a colour or is empty; nothing is half transparent. */
export type Colour = string;

export class Canvas {
  readonly width: number;
  readonly height: number;
  readonly #pixels: (Colour | undefined)[];

  constructor(width: number, height: number) {
    this.width = width;
    this.height = height;
    this.#pixels = Array.from({ length: width * height });
  }

  get(x: number, y: number): Colour | undefined {
    return this.#holds(x, y) ? this.#pixels[y * this.width + x] : undefined;
  }

  set(x: number, y: number, colour: Colour): void {
    if (this.#holds(x, y)) this.#pixels[y * this.width + x] = colour;
  }

  rect(left: number, top: number, width: number, height: number, colour: Colour): void {
    for (let y = top; y < top + height; y++) {
      for (let x = left; x < left + width; x++) this.set(x, y, colour);
    }
  }

  /** Asks for every pixel; where the answer is nothing, the pixel stays as it is. */
  fill(colourAt: (x: number, y: number) => Colour | false | undefined): void {
    for (let y = 0; y < this.height; y++) {
      for (let x = 0; x < this.width; x++) {
        const colour = colourAt(x, y);
        if (colour) this.set(x, y, colour);
      }
    }
  }

  paste(source: Canvas, left: number, top: number, scale = 1): void {
    for (let y = 0; y < source.height; y++) {
      for (let x = 0; x < source.width; x++) {
        const colour = source.get(x, y);
        if (colour) this.rect(left + x * scale, top + y * scale, scale, scale, colour);
      }
    }
  }

  /** The highest row that holds a colour. */
  top(): number {
    return Math.floor(this.#pixels.findIndex(Boolean) / this.width);
  }

  rgba(): Buffer {
    const data = Buffer.alloc(this.#pixels.length * 4);
    this.#pixels.forEach((colour, i) => {
      if (colour) data.write(`${colour.slice(1)}ff`, i * 4, "hex");
    });
    return data;
  }

  png(): Buffer {
    const png = new PNG({ width: this.width, height: this.height });
    png.data = this.rgba();
    // Flat colours pack best unfiltered.
    return PNG.sync.write(png, { filterType: 0, deflateStrategy: 0 });
  }

  #holds(x: number, y: number): boolean {
    return x >= 0 && y >= 0 && x < this.width && y < this.height;
  }
}

/** Pictures in rows, each in a cell of the size of the largest. */
export function grid(rows: readonly (readonly Canvas[])[], gap = 0): Canvas {
  const width = Math.max(...rows.flat().map((cell) => cell.width)) + gap;
  const height = Math.max(...rows.flat().map((cell) => cell.height)) + gap;
  const sheet = new Canvas(
    width * Math.max(...rows.map((row) => row.length)),
    height * rows.length,
  );
  for (const [y, row] of rows.entries()) {
    for (const [x, cell] of row.entries()) sheet.paste(cell, x * width, y * height);
  }
  return sheet;
}

/** The entry of a loop for a frame, however long the loop is. */
export function cycle<T>(loop: readonly [T, ...T[]], frame: number): T {
  return loop[frame % loop.length] ?? loop[0];
}
