import { join } from "node:path";
import { type NativeImage, nativeImage } from "electron";

export interface TrayIcons {
  readonly base: NativeImage;
  readonly pulse: readonly NativeImage[];
}

/** macOS tints the icon for its menu bar; elsewhere a dark bar needs a white one. */
export function resolveTrayAssets(folder: string, options: { light: boolean }): TrayIcons {
  const load = (name: string) => {
    const icon = nativeImage.createFromPath(join(folder, name));
    return options.light ? whitened(icon) : icon;
  };
  const base = load("trayTemplate.png");
  if (!options.light) base.setTemplateImage(true);
  return { base, pulse: ["pulse-1.png", "pulse-2.png", "pulse-3.png"].map(load) };
}

function whitened(icon: NativeImage): NativeImage {
  const light = nativeImage.createEmpty();
  for (const scaleFactor of icon.getScaleFactors()) {
    light.addRepresentation({
      scaleFactor,
      ...icon.getSize(scaleFactor),
      buffer: whitenBitmap(icon.toBitmap({ scaleFactor })),
    });
  }
  return light;
}

/** The same shape in white: each colour of a pixel becomes its opacity, which it is multiplied by. */
function whitenBitmap(bitmap: Buffer): Buffer {
  const white = Buffer.from(bitmap);
  for (let pixel = 0; pixel < white.length; pixel += 4) {
    white.fill(white.readUInt8(pixel + 3), pixel, pixel + 3);
  }
  return white;
}
