/*
 * Puts the drawings together on large sheets, with the office floor behind them. Each entry is a
 * function, so a sheet is drawn only when it is called. Each one ends in `onFloor`, which does the
 * enlarging, so positions and sizes before it are in the pixels of the drawings.
 */
import {
  OFFICE_KINDS,
  OFFICE_SHEETS,
  type OfficeKind,
} from "../../apps/desktop/src/renderer/pets/art/sheets.ts";
import {
  CREWLET_KINDS,
  companionCharacter,
  type PetKind,
} from "../../apps/desktop/src/renderer/pets/crewlets.ts";
import { PET_MOODS } from "../../apps/desktop/src/renderer/pets/moods.ts";
import { drawFurniture, FURNITURE_NAMES } from "./furniture/pieces.ts";
import { drawFrame, drawSheet } from "./office/poses.ts";
import { drawPet, PET_KINDS } from "./pets/pets.ts";
import { Canvas, grid } from "./pixels/canvas.ts";

/** Enlarged overviews by name, to judge a change of the drawings by. */
export const CONTACT_SHEETS: Record<string, () => Canvas> = {
  characters: () =>
    onFloor(
      grid(
        inRows(
          OFFICE_KINDS.map((kind) => drawFrame(kind, "idle")),
          6,
        ),
      ),
      4,
    ),
  // Twelve kinds in four poses make 48 cells, which is four rows of three characters. Kinds added
  // at the end land on the second sheet.
  desks: () => desks(OFFICE_KINDS.slice(0, 12)),
  "desks-more": () => desks(OFFICE_KINDS.slice(12)),
  facings() {
    const turns = OFFICE_KINDS.flatMap((kind) => [
      drawFrame(kind, "walk", 0, "east"),
      drawFrame(kind, "walk", 0, "north"),
    ]);
    return onFloor(grid(inRows(turns, 8)), 3);
  },
  frames() {
    const poses = ["typing", "needs", "done", "error", "walk"] as const;
    // Each pose takes a strip 64 high, so the five end at 320 and there is room for eight.
    const sheet = new Canvas(512, 512);
    for (const [row, pose] of poses.entries())
      sheet.paste(drawSheet("cat-lavender-flower", pose), 0, row * 64);
    return onFloor(sheet, 3);
  },
  // The pet sheets are cut by position, so the order of the kinds decides where each one appears.
  pets: () => pets(PET_KINDS.slice(0, 15)),
  "pets-in-uniform": () => pets(PET_KINDS.slice(15, 30)),
  "pets-outdoors": () => pets(PET_KINDS.slice(30)),
  moods: () =>
    onFloor(
      grid(
        CREWLET_KINDS.map(companionCharacter).map((kind) =>
          PET_MOODS.flatMap((mood) => drawPet(kind, mood)),
        ),
      ),
      2,
    ),
  furniture: () => onFloor(grid(inRows(FURNITURE_NAMES.map(drawFurniture), 6), 4), 4),
};

/** Every state as the office shows it: on the chair, behind the desk. */
function desks(kinds: readonly OfficeKind[]): Canvas {
  const [chair, desk] = [drawFurniture("chair"), drawFurniture("desk")];
  const cells = kinds.flatMap((kind) =>
    (["typing", "needs", "done", "error"] as const).map((pose) => {
      const cell = new Canvas(64, 76);
      const feet = 54;
      cell.paste(chair, 14, feet + 1 - chair.height);
      // Taking off the baseline sets every pose on the same line, whatever its own: a baseline of
      // 60 gives y -7. The desk is pasted last because it has to cover the legs.
      cell.paste(drawFrame(kind, pose), 0, feet - 1 - OFFICE_SHEETS[kind][pose].baseline);
      cell.paste(desk, 4, feet - 12);
      return cell;
    }),
  );
  return onFloor(grid(inRows(cells, 12)), 2);
}

function pets(kinds: readonly PetKind[]): Canvas {
  return onFloor(
    grid(
      inRows(
        kinds.flatMap((kind) => drawPet(kind, "idle").slice(0, 1)),
        5,
      ),
      2,
    ),
    6,
  );
}

/**
 * The last row may be shorter: 14 items by 6 give rows of 6, 6 and 2.
 */
function inRows<T>(items: readonly T[], length: number): T[][] {
  return Array.from({ length: Math.ceil(items.length / length) }, (_, row) =>
    items.slice(row * length, (row + 1) * length),
  );
}

function onFloor(picture: Canvas, scale: number): Canvas {
  const tile = drawFurniture("floor");
  const sheet = new Canvas(picture.width * scale, picture.height * scale);
  // The floor grows with the picture: at scale 4 the columns 0 to 3 all read column 0 of the tile.
  // It must come before the paste, which it would otherwise cover.
  sheet.fill((x, y) =>
    tile.get(Math.floor(x / scale) % tile.width, Math.floor(y / scale) % tile.height),
  );
  sheet.paste(picture, 0, 0, scale);
  return sheet;
}
