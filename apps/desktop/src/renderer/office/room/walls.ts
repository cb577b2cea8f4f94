/*
 * Works out from the office layout where walls stand and what hangs on them. The values are pure
 * results in scene pixels: sizes given in art pixels are multiplied by px. The height of the back
 * wall and the left edge of the desk block together fix where windows and fillers hang, and the
 * block also limits how wide the side strips may grow. The pantry's partitions depend on a side
 * width that the caller passes in.
 */
import type { FurnitureName } from "../../pets/art/furniture.ts";
import type { OfficeLayout, OfficeRect } from "./layout.ts";
import { type DecorPiece, EDGE_PAD, GAP, type Interval, type SizeOf } from "./placing.ts";

/** In art pixels. */
const SKIRTING = 4;
const PANEL = 6;
const SIDE_WALL = 4;
const WALL_PAD = 2;

/**
 * Tried in this order, so the plain window hangs where the tall one has no size or is too high for
 * the wall.
 */
const WINDOWS: readonly FurnitureName[] = ["window-tall", "window"];
const FILLERS: readonly FurnitureName[] = ["picture", "clock", "whiteboard", "noticeboard"];

/** The back wall, from the top of the scene: its face, a panel and the skirting. */
export interface WallBand {
  readonly h: number;
  readonly skirting: number;
  readonly panel: number;
}

export interface Partition extends OfficeRect {
  /** The edge towards the middle of the room. */
  readonly lit: "left" | "right";
}

export function wallBand({ aisles, cell, px }: OfficeLayout): WallBand {
  // The wall fills what lies above the first row's cells. At px 2 and height 40 the skirting takes
  // 8, a third of the remaining 32 is 10.67, and rounding down to whole art pixels gives a panel
  // of 10.
  const wallHeight = (aisles[0]?.y ?? cell.h) - cell.h;
  const skirting = SKIRTING * px;
  const panelHeight = Math.floor(Math.min(PANEL * px, (wallHeight - skirting) / 3) / px) * px;
  return { h: wallHeight, skirting, panel: panelHeight };
}

export function deskBlock({ desks, cell, cols, scene }: OfficeLayout): Interval {
  const [first] = desks;
  // An anchor is the middle of its cell. Without desks, one cell centred in the scene stands in
  // for the block.
  const left = first ? first.anchor.x - Math.floor(cell.w / 2) : Math.floor((scene.w - cell.w) / 2);
  return { left, right: left + Math.max(1, Math.min(cols, desks.length)) * cell.w };
}

/** The stretches over the pantry's spots, which stay free to walk in. */
export const crossings = ({ pantryPoints, sprite }: OfficeLayout): Interval[] =>
  pantryPoints.map(({ x }) => ({ left: x - sprite / 2, right: x + sprite / 2 }));

/** Windows and fillers by turns, on the boundaries of the desks' columns and on to the edges. */
export function hangWall(layout: OfficeLayout, sizeOf: SizeOf): DecorPiece[] {
  const { px, cell, scene } = layout;
  const wall = wallBand(layout);
  const face = wall.h - wall.skirting;
  const above = face - wall.panel;
  const scale = hangDensity(px, sizeOf, above);
  const pads = 2 * WALL_PAD * scale;
  const edge = EDGE_PAD * px;
  const { left } = deskBlock(layout);

  const hang = (slot: number): DecorPiece[] => {
    // Slot 0 is the block's left edge and each slot is one column further. At px 1 fillers take
    // every second even slot (0, 4, 8), otherwise each even one.
    for (const name of namesForSlot(slot, px === 1 ? 2 : 1)) {
      const size = sizeOf(name);
      if (!size || size.h * scale + pads > face) continue;
      const [w, h] = [size.w * scale, size.h * scale];
      const x = left + slot * cell.w - Math.floor(w / 2);
      // Centred over the panel if it fits there with its pads, else on the whole face, where it
      // overlaps the panel.
      const y = Math.floor(((h + pads <= above ? above : face) - h) / 2);
      return x >= edge && x + w <= scene.w - edge ? [{ name, w, h, on: "wall", x, y }] : [];
    }
    return [];
  };
  const first = Math.ceil((edge - left) / cell.w);
  const last = Math.floor((scene.w - edge - left) / cell.w);
  return Array.from({ length: last - first + 1 }, (_, index) => hang(first + index)).flat();
}

export function sideWalls(layout: OfficeLayout): Partition[] {
  const { px, scene, pantry } = layout;
  const marginOf = ({ left, right }: Interval) => Math.min(left, scene.w - right);
  // The tightest passage sets the limit, so a side wall covers neither desks nor the ways to the
  // pantry's spots.
  const walkMargin = Math.min(...[deskBlock(layout), ...crossings(layout)].map(marginOf));
  const w = Math.floor(Math.min(walkMargin, SIDE_WALL * px) / px) * px;
  if (w < px) return [];
  // A strip wider than the pantry's margin stops at the pantry's top, or it would cover the
  // pantry.
  const h = w > marginOf({ left: pantry.x, right: pantry.x + pantry.w }) ? pantry.y : scene.h;
  return [
    { x: 0, y: 0, w, h, lit: "right" },
    { x: scene.w - w, y: 0, w, h, lit: "left" },
  ];
}

export function pantryWalls({ px, scene, pantry }: OfficeLayout, side: number): Partition[] {
  const strip = { y: pantry.y, w: SIDE_WALL * px, h: scene.h - pantry.y };
  const margin = side + GAP * px;
  const walls: Partition[] = [
    { ...strip, x: pantry.x - strip.w, lit: "right" },
    { ...strip, x: pantry.x + pantry.w, lit: "left" },
  ];
  // Each side is judged alone, so one wall may stand without the other.
  return walls.filter(({ x, w }) => x >= margin && x + w <= scene.w - margin);
}

/** The smallest art would look lost on the wall, and the largest may not fit it. */
function hangDensity(px: number, sizeOf: SizeOf, above: number): number {
  const size = sizeOf("window");
  const fits = (scale: number) => size !== undefined && (size.h + 2 * WALL_PAD) * scale <= above;
  return (px === 1 || !fits(px)) && fits(2) ? 2 : px;
}

function namesForSlot(slot: number, fillerEvery: number): readonly FurnitureName[] {
  // Slots left of the block are negative and -1 % 2 is -1, hence the test against zero. For
  // fillers, at() counts such remainders from the end of the list.
  if (slot % 2 !== 0) return WINDOWS;
  const number = slot / 2 / fillerEvery;
  const filler = Number.isInteger(number) ? FILLERS.at(number % FILLERS.length) : undefined;
  return filler ? [filler] : [];
}
