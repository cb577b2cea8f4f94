import { readFileSync } from "node:fs";
import { join } from "node:path";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { OFFICE_FURNITURE_META } from "../../apps/desktop/src/renderer/office/art/furniture.ts";
import { OFFICE_SHEETS } from "../../apps/desktop/src/renderer/office/art/sheets.ts";
import { root } from "../lib/commands.ts";

const assets = join(root, "apps/desktop/src/renderer/office/art/assets");
const read = (path: string) => PNG.sync.read(readFileSync(join(assets, `${path}.png`)));

test("every picture of the office has its table's size, top and baseline", () => {
  for (const [kind, poses] of Object.entries(OFFICE_SHEETS)) {
    for (const [pose, { frameW, frameH, frames, rows, top, baseline }] of Object.entries(poses)) {
      const sheet = read(`${kind}/${pose}`);
      const opaque = opaqueRows(sheet).map((row) => row % frameH);
      expect
        .soft(
          {
            width: sheet.width,
            height: sheet.height,
            top: Math.min(...opaque),
            baseline: Math.max(...opaque),
          },
          `${kind}, ${pose}`,
        )
        .toEqual({ width: frameW * frames, height: frameH * rows, top, baseline });
    }
  }
  for (const [name, { w, h }] of Object.entries(OFFICE_FURNITURE_META)) {
    const piece = read(`furniture/${name}`);
    // A piece that ends above its last row would float.
    expect.soft([piece.width, piece.height, opaqueRows(piece).at(-1)], name).toEqual([w, h, h - 1]);
  }
});

function opaqueRows({ width, height, data }: PNG): number[] {
  const isOpaque = (y: number) =>
    data.subarray(y * width * 4, (y + 1) * width * 4).some((byte, i) => i % 4 === 3 && byte > 0);
  return Array.from({ length: height }, (_, y) => y).filter(isOpaque);
}
