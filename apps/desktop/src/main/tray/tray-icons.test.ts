import { expect, test, vi } from "vitest";
import { resolveTrayAssets } from "./tray-icons.ts";

// A black picture of 2 by 2 points in both of its sizes, told as Electron tells it.
vi.mock("electron", () => ({
  nativeImage: {
    createEmpty: () => ({ addRepresentation: vi.fn() }),
    createFromPath: () => ({
      setTemplateImage: vi.fn(),
      getScaleFactors: () => [1, 2],
      getSize: () => ({ width: 2, height: 2 }),
      toBitmap: ({ scaleFactor }: { scaleFactor: number }) =>
        Buffer.alloc((2 * scaleFactor) ** 2 * 4, Buffer.from([0, 0, 0, 200])),
    }),
  },
}));

test("no frame of the icon vanishes on a dark bar, at either scale", () => {
  for (const frame of resolveTrayAssets("tray", { light: false }).pulse) {
    expect(frame.setTemplateImage).toHaveBeenCalledWith(true);
  }
  expect(resolveTrayAssets("tray", { light: true }).base.addRepresentation).toHaveBeenCalledWith({
    scaleFactor: 2,
    width: 4,
    height: 4,
    buffer: Buffer.alloc(64, 200),
  });
});
