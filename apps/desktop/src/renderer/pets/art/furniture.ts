export interface FurnitureMeta {
  readonly w: number;
  readonly h: number;
  /** The rows of the picture that lie below the line on which the piece stands. */
  readonly foot?: number;
}

export type FurnitureTable = Readonly<Record<string, FurnitureMeta>>;

/** In art pixels. `tools/art` draws the pictures to these sizes. */
export const OFFICE_FURNITURE_META = {
  bookshelf: { w: 19, h: 35 },
  chair: { w: 36, h: 51 },
  clock: { w: 14, h: 14 },
  "coat-stand": { w: 14, h: 48 },
  "coffee-machine": { w: 24, h: 32, foot: 1 },
  desk: { w: 56, h: 32, foot: 2 },
  "filing-cabinet": { w: 14, h: 24 },
  floor: { w: 32, h: 32 },
  "floor-lamp": { w: 12, h: 36 },
  fridge: { w: 28, h: 48, foot: 5 },
  "meeting-table": { w: 46, h: 23 },
  noticeboard: { w: 16, h: 12 },
  "pantry-floor": { w: 32, h: 32 },
  picture: { w: 14, h: 14 },
  plant: { w: 28, h: 40, foot: 5 },
  "plant-small": { w: 14, h: 21 },
  printer: { w: 20, h: 23 },
  rug: { w: 57, h: 22 },
  sofa: { w: 35, h: 21 },
  "water-cooler": { w: 24, h: 48, foot: 7 },
  whiteboard: { w: 22, h: 14 },
  window: { w: 28, h: 12 },
  "window-tall": { w: 24, h: 22 },
} as const satisfies FurnitureTable;

export type FurnitureName = keyof typeof OFFICE_FURNITURE_META;

/** Along the pantry's back wall, from left to right. */
export const PANTRY_PIECES = ["fridge", "coffee-machine", "water-cooler", "plant"] as const;
export const PANTRY_ITEM_GAP = 8;
