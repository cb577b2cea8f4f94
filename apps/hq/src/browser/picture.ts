import { encode } from "jpeg-js";

export const PICTURE_WIDTH = 1280;
export const PICTURE_HEIGHT = 800;

/** Opaque colours as the bytes of a pixel lie in memory: alpha, blue, green, red. */
const PAGE = 0xfff9f7f6;
const BAR = 0xff4e3c34;
const LINE = 0xffd4cac4;
const ACCENT = 0xfff27840;
const POINTER = 0xff4848e2;

export interface PictureState {
  /** Moves the progress bar, so that a watcher sees time pass. */
  readonly tick: number;
  readonly pointer: { readonly x: number; readonly y: number } | null;
  readonly typedLength: number;
}

/** A drawn web page as a JPEG picture in Base64: enough to see that pictures arrive and change. */
export function drawPage({ tick, pointer, typedLength }: PictureState): string {
  const pixels = new Uint32Array(PICTURE_WIDTH * PICTURE_HEIGHT).fill(PAGE);
  const fill = (x: number, y: number, width: number, height: number, colour: number) => {
    const left = clamp(x, PICTURE_WIDTH);
    const right = clamp(x + width, PICTURE_WIDTH);
    for (let row = clamp(y, PICTURE_HEIGHT); row < clamp(y + height, PICTURE_HEIGHT); row += 1) {
      pixels.fill(colour, row * PICTURE_WIDTH + left, row * PICTURE_WIDTH + right);
    }
  };

  fill(0, 0, PICTURE_WIDTH, 80, BAR);
  fill(32, 24, 600, 32, LINE);
  for (let line = 0; line < 8; line += 1) {
    fill(80, 160 + line * 48, 720 + ((line * 134) % 360), 20, LINE);
  }
  fill(80, 600, 640, 56, LINE);
  fill(88, 612, Math.min(624, typedLength * 16), 32, ACCENT);
  fill(80, 720, ((tick * 32) % 1120) + 16, 16, ACCENT);
  if (pointer) fill(pointer.x - 10, pointer.y - 10, 20, 20, POINTER);

  const data = Buffer.from(pixels.buffer);
  const picture = encode({ data, width: PICTURE_WIDTH, height: PICTURE_HEIGHT }, 70);
  return picture.data.toString("base64");
}

const clamp = (value: number, most: number) => Math.min(most, Math.max(0, Math.round(value)));
