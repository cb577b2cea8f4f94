import {
  type FurnitureTable,
  OFFICE_FURNITURE_META,
  PANTRY_ITEM_GAP,
  PANTRY_PIECES,
} from "./furniture.ts";
import { OFFICE_SHEETS, type SheetTable } from "./sheets.ts";

/** What the layout needs to know of the pictures, in art pixels. */
export interface ArtBox {
  readonly desk: { readonly w: number; readonly h: number };
  /** The tallest figure at a desk. */
  readonly figure: number;
  /** The tallest pantry item. */
  readonly pantry: number;
  /** The width of the pantry's items with the gaps between them. */
  readonly pantryRow: number;
}

/** How far a desk's top edge reaches above the feet of its character. */
export const DESK_COVER = 12;

export const DEFAULT_ART_BOX: ArtBox = {
  desk: { w: 56, h: 32 },
  figure: 51,
  pantry: 48,
  pantryRow: 128,
};

export const OFFICE_ART_BOX = measureArt(OFFICE_SHEETS, OFFICE_FURNITURE_META, DEFAULT_ART_BOX);

export function measureArt(
  sheets: SheetTable,
  furniture: FurnitureTable,
  defaults: ArtBox,
): ArtBox {
  // A walker may hop higher without making every desk's cell larger.
  const figures = Object.values(sheets)
    .flatMap((poses) => Object.entries(poses))
    .map(([pose, sheet]) => (sheet && pose !== "walk" ? sheet.baseline - sheet.top + 1 : 0));
  const items = PANTRY_PIECES.flatMap((name) => furniture[name] ?? []);
  const row = items.reduce((width, item, i) => width + item.w + (i ? PANTRY_ITEM_GAP : 0), 0);
  const { w, h } = furniture.desk ?? defaults.desk;
  return {
    desk: { w, h },
    figure: Math.max(0, ...figures) || defaults.figure,
    pantry: Math.max(0, ...items.map((item) => item.h)) || defaults.pantry,
    pantryRow: row || defaults.pantryRow,
  };
}
