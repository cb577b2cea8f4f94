import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { AddRepresentationOptions, NativeImage as ElectronImage, Size } from "electron";

/** The first window doesn't wait for it. */
const loadPng = (): typeof import("pngjs") => createRequire(import.meta.url)("pngjs");

/** A picture in memory; Electron hands its pixels out as blue, green, red and alpha. */
export class NativeImage
  implements
    Pick<
      ElectronImage,
      | "addRepresentation"
      | "getScaleFactors"
      | "getSize"
      | "isEmpty"
      | "setTemplateImage"
      | "toBitmap"
      | "toPNG"
    >
{
  #size: Size;
  #bitmap: () => Buffer;

  constructor(size: Size, bitmap: () => Buffer) {
    this.#size = size;
    this.#bitmap = bitmap;
  }

  isEmpty = () => this.#size.width === 0 || this.#size.height === 0;
  getSize = () => ({ ...this.#size });
  toBitmap = () => Buffer.from(this.#bitmap());
  toPNG = () => encodePng(this.#size, this.#bitmap());

  /** A picture has one size here, the plain one. */
  getScaleFactors = () => [1];
  addRepresentation({ width = 0, height = 0, buffer }: AddRepresentationOptions) {
    this.#size = { width, height };
    this.#bitmap = copyOf(buffer);
  }

  /** Only a Mac's menu bar would colour it. */
  setTemplateImage() {}
}

export const nativeImage = {
  createEmpty: () => new NativeImage({ width: 0, height: 0 }, copyOf()),
  createFromBitmap: (bitmap: Buffer, { width, height }: Size) =>
    new NativeImage({ width, height }, copyOf(bitmap)),
  /** What can't be read gives an empty image, as the application expects. */
  createFromPath(path: string) {
    try {
      const file = readFileSync(path);
      if (file.toString("latin1", 12, 16) !== "IHDR") return nativeImage.createEmpty();
      const size = { width: file.readUInt32BE(16), height: file.readUInt32BE(20) };
      // Unpacking a large icon is slow, and nobody here looks at a window's.
      return new NativeImage(size, () => swapRedAndBlue(loadPng().PNG.sync.read(file).data));
    } catch {
      return nativeImage.createEmpty();
    }
  },
};

function copyOf(bitmap?: Buffer): () => Buffer {
  const copy = Buffer.from(bitmap ?? []);
  return () => copy;
}

export function encodePng({ width, height }: Size, bitmap: Buffer) {
  const { PNG } = loadPng();
  const png = new PNG({ width, height });
  png.data = swapRedAndBlue(bitmap);
  return PNG.sync.write(png);
}

function swapRedAndBlue(pixels: Buffer) {
  const swapped = Buffer.from(pixels);
  for (let at = 0; at < pixels.length; at += 4) {
    swapped[at] = pixels[at + 2] ?? 0;
    swapped[at + 2] = pixels[at] ?? 0;
  }
  return swapped;
}
