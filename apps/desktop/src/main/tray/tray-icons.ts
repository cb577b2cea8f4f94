import { join } from "node:path";
import { type NativeImage, nativeImage } from "electron";

/** macOS tints the icon for its menu bar; elsewhere a dark bar needs a white one. */
export function resolveTrayAssets(folder: string, options: { light: boolean }) {
  const load = (name: string) => {
    const icon = nativeImage.createFromPath(join(folder, name));
    if (options.light) return whitened(icon);
    icon.setTemplateImage(true);
    return icon;
  };
  const pulse = ["pulse-1.png", "pulse-2.png", "pulse-3.png"].map(load);
  return { base: load("trayTemplate.png"), pulse };
}

function whitened(icon: NativeImage): NativeImage {
  const light = nativeImage.createEmpty();
  for (const scaleFactor of icon.getScaleFactors()) {
    // A size is told in points, and a bitmap is measured in pixels.
    const { width, height } = icon.getSize(scaleFactor);
    light.addRepresentation({
      scaleFactor,
      width: Math.round(width * scaleFactor),
      height: Math.round(height * scaleFactor),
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
