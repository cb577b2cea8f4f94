/*
 * Checks the committed pictures in two ways: against the tables that the app reads, and against
 * what the drawings give now. Sheets and furniture are read from PNG files, pets from the data
 * URLs in the generated registry. The checks in loops are soft, so one run reports every picture
 * that differs.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { OFFICE_FURNITURE_META } from "../../apps/desktop/src/renderer/pets/art/furniture.ts";
import { OFFICE_KINDS, OFFICE_SHEETS } from "../../apps/desktop/src/renderer/pets/art/sheets.ts";
import { PET_MOODS } from "../../apps/desktop/src/renderer/pets/moods.ts";
import { PET_REGISTRY } from "../../apps/desktop/src/renderer/pets/registry.generated.ts";
import { root } from "../lib/commands.ts";
import { drawFurniture, FURNITURE_NAMES } from "./furniture/pieces.ts";
import { drawSheet, SHEET_POSES } from "./office/poses.ts";
import { drawPet, PET_KINDS } from "./pets/pets.ts";

const assets = join(root, "apps/desktop/src/renderer/pets/art/assets");
const read = (path: string) => PNG.sync.read(readFileSync(join(assets, `${path}.png`)));

test("every picture of the office has its table's size, top and baseline", () => {
  for (const [kind, poses] of Object.entries(OFFICE_SHEETS)) {
    for (const [pose, { frameW, frameH, frames, rows, top, baseline }] of Object.entries(poses)) {
      const sheet = read(`${kind}/${pose}`);
      // The remainder folds the sheet's rows of frames onto one frame: with a height of 64, row
      // 130 counts as row 2. So `top` and `baseline` are the extremes over all frames of the pose.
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

test("every pet has five moods of 44 by 44 pixels, and an idle loop that moves", () => {
  const pets = Object.values(PET_REGISTRY);
  // Compares the order too, so a pet added or moved without a new registry fails here.
  expect(pets.map(({ kind }) => kind)).toEqual(PET_KINDS);
  for (const { kind, moods } of pets) {
    const sizes = PET_MOODS.flatMap((mood) => moods[mood].frames.map(decode)).map(
      ({ width, height }) => `${width} by ${height}`,
    );
    // A set drops repeats, so it equals this one only if every frame has that size.
    expect.soft(new Set(sizes), kind).toEqual(new Set(["44 by 44"]));
    // At least four different frames; repeated pictures have the same data URL and count once.
    expect.soft(new Set(moods.idle.frames).size, kind).toBeGreaterThan(3);
  }
});

test("the committed pictures are those that the drawings give", () => {
  const outdated = [
    ...OFFICE_KINDS.filter((kind, i) => {
      // All sheets would take too long; so each character shows one pose, and each pose several times.
      const pose = SHEET_POSES[i % SHEET_POSES.length] ?? "idle";
      // Compares decoded pixels, not PNG bytes, so a change in compression alone does not matter.
      return !drawSheet(kind, pose)
        .rgba()
        .equals(read(`${kind}/${pose}`).data);
    }),
    ...FURNITURE_NAMES.filter(
      (name) =>
        !drawFurniture(name)
          .rgba()
          .equals(read(`furniture/${name}`).data),
    ),
    ...PET_KINDS.filter((kind) => {
      const committed = PET_REGISTRY[kind].moods.idle.frames.map((frame) => decode(frame).data);
      // Joining the frames also catches a missing or added one, as the lengths then differ.
      return !Buffer.concat(drawPet(kind, "idle").map((frame) => frame.rgba())).equals(
        Buffer.concat(committed),
      );
    }),
  ];
  // Comparing with an empty list makes the failure print the names of the outdated pictures.
  expect(outdated, "Run `npm run art`").toEqual([]);
});

function decode(frame: string): PNG {
  // The prefix must be the one that `registryModule` writes, or the decoder gets more than base64.
  return PNG.sync.read(Buffer.from(frame.replace("data:image/png;base64,", ""), "base64"));
}

function opaqueRows({ width, height, data }: PNG): number[] {
  // A pixel has four bytes, the last of them alpha. Each slice starts at a whole pixel, so `i % 4
  // === 3` finds it; even a faint pixel counts as opaque.
  const isOpaque = (y: number) =>
    data.subarray(y * width * 4, (y + 1) * width * 4).some((byte, i) => i % 4 === 3 && byte > 0);
  // The rows come out in rising order, which lets the furniture check take the last one as the
  // lowest.
  return Array.from({ length: height }, (_, y) => y).filter(isOpaque);
}
