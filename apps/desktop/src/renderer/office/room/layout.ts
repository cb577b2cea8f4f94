import { OFFICE_ART_BOX as art, DESK_COVER } from "../../pets/art/art-box.ts";

// Lengths are in scene pixels unless they are said to be in art pixels, each of which is `px` wide.

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Size {
  readonly w: number;
  readonly h: number;
}

export interface OfficeRect extends Point, Size {}

export interface DeskSlot {
  readonly row: number;
  readonly col: number;
  /** Where the feet of the character at this desk stand. */
  readonly anchor: Point;
}

export interface OfficeLayout {
  /** As wide as the viewport, and higher only when it scrolls. */
  readonly scene: Size;
  /** Not even the smallest art fits. */
  readonly scroll: boolean;
  readonly px: number;
  /** The side of a character's box. */
  readonly sprite: number;
  readonly dense: boolean;
  readonly cell: Size;
  readonly cols: number;
  readonly rows: number;
  readonly desks: readonly DeskSlot[];
  readonly pantry: OfficeRect;
  /** One under each row of desks; the last reaches down to the pantry. */
  readonly aisles: readonly OfficeRect[];
  /** Where characters stand in the pantry, from left to right. */
  readonly pantryPoints: readonly Point[];
  readonly bubbleCap: number;
  /** The most characters away from their desks at once. */
  readonly wanderCap: number;
}

export const FALLBACK_VIEWPORT: Size = { w: 928, h: 588 };

/** In art pixels. */
const DESK_GAP = 12;
const MOST_DESK = 136;
const PANTRY_STAND = 4;
const WALL_EXTRA_MAX = 24;

export const PLATE_GAP_WALK = 4;
export const PANTRY_ITEMS_X = 64;
const PLATE_GAP = 2;
const BUBBLE_ROOM = 44;
const GAP_EXTRA_MAX = 48;
const PANTRY_TOP = 6;
/** Under the name plates of those who stand in the pantry. */
export const PANTRY_PAD = 4;
const PANTRY_ROOM_PAD = 8;
const PANTRY_SPOT_GAP = 8;
const PANTRY_SPOT_GAP_TIGHT = 2;

/** How wide an art pixel may be, the largest first. */
const SCALES = [4, 2, 1];

const ROOMY = {
  dense: false,
  plate: 30,
  /** What a plate needs, however small the art is. */
  leastDesk: 80,
  aisle: 40,
  abovePantry: 12,
  spots: 6,
  bubbles: 12,
};
const COMPACT = {
  dense: true,
  plate: 14,
  /** The state stands beside the name. */
  leastDesk: 112,
  aisle: 16,
  abovePantry: 8,
  spots: 3,
  bubbles: 6,
};
type Variant = typeof ROOMY;
type LayoutMetrics = ReturnType<typeof measure>;

/** The room for so many characters, in the largest art that lets it fit the viewport's height. */
export function computeLayout(viewport: Size, count: number): OfficeLayout {
  const [w, h, n] = [whole(viewport.w), whole(viewport.h), whole(count)];
  const metrics = fit({ w, h }, n);
  const { px, variant, sprite, cell, pantryH, cols, rows, height } = metrics;
  const scene = { w, h: Math.max(h, height) };

  const spare = scene.h - height;
  const wallExtra = Math.min(spare, WALL_EXTRA_MAX * px);
  const extra = Math.min(GAP_EXTRA_MAX, Math.floor((spare - wallExtra) / (rows + 1)));
  const aisle = variant.aisle + extra;
  const topOf = (row: number) => BUBBLE_ROOM + wallExtra + extra + row * (cell.h + aisle);
  const left = Math.floor((w - Math.max(1, Math.min(cols, n)) * cell.w) / 2);

  const desks = Array.from({ length: n }, (_, index) => {
    const [row, col] = [Math.floor(index / cols), index % cols];
    const x = left + col * cell.w + Math.floor(cell.w / 2);
    return { row, col, anchor: { x, y: topOf(row) + art.figure * px } };
  });

  const spotsW = variant.spots * (sprite + PANTRY_SPOT_GAP) - PANTRY_SPOT_GAP;
  const itemsW = PANTRY_ITEMS_X + art.pantryRow * px;
  const pantryW = Math.min(w, Math.max(itemsW, spotsW) + 2 * PANTRY_ROOM_PAD);
  const pantry = { x: Math.floor((w - pantryW) / 2), y: scene.h - pantryH, w: pantryW, h: pantryH };
  const pantryPoints = spotsIn(pantry, metrics);

  const aisles = Array.from({ length: rows }, (_, row) => {
    const y = topOf(row) + cell.h;
    return { x: 0, y, w, h: row === rows - 1 ? pantry.y - y : aisle };
  });

  return {
    scene,
    px,
    sprite,
    cell,
    cols,
    rows,
    desks,
    pantry,
    aisles,
    pantryPoints,
    scroll: height > h,
    dense: variant.dense,
    bubbleCap: variant.bubbles,
    wanderCap: Math.min(variant.spots, pantryPoints.length),
  };
}

/** The line on which the pantry's furniture stands. */
export const pantryFeetLine = ({ pantry, px }: Pick<OfficeLayout, "pantry" | "px">) =>
  pantry.y + PANTRY_TOP + art.pantry * px;

/** How far a desk reaches below the feet of its character. */
export const deskBelow = ({ px }: OfficeLayout): number => (art.desk.h - DESK_COVER) * px;

const whole = (value: number): number => Math.max(0, Math.floor(value));

function fit({ w, h }: Size, n: number): LayoutMetrics {
  const candidates = SCALES.flatMap((px) =>
    [ROOMY, COMPACT].map((variant) => measure(w, n, px, variant)),
  );
  return candidates.find(({ height }) => height <= h) ?? measure(w, n, 1, COMPACT);
}

function measure(width: number, n: number, px: number, variant: Variant) {
  const { plate, leastDesk, aisle, abovePantry } = variant;
  const sprite = 2 * Math.ceil((art.figure * px) / 2);
  const leastW = Math.max(leastDesk, (art.desk.w + DESK_GAP) * px);
  const pantryH =
    PANTRY_TOP + (art.pantry + PANTRY_STAND) * px + PLATE_GAP_WALK + plate + PANTRY_PAD;
  const mostCols = Math.max(1, Math.floor(width / leastW));
  const rows = Math.max(1, Math.ceil(n / mostCols));
  // Several rows are equally long, as far as they can be.
  const cols = rows > 1 ? Math.ceil(n / rows) : mostCols;
  const cell = {
    w: Math.max(leastW, Math.min(MOST_DESK, Math.floor(width / cols))),
    h: (art.figure + art.desk.h - DESK_COVER) * px + PLATE_GAP + plate,
  };
  const height = BUBBLE_ROOM + rows * cell.h + (rows - 1) * aisle + abovePantry + pantryH;
  return { px, variant, sprite, cell, pantryH, cols, rows, height };
}

function spotsIn(pantry: OfficeRect, { px, sprite, variant }: LayoutMetrics): Point[] {
  const y = pantryFeetLine({ pantry, px }) + PANTRY_STAND * px;
  const spaced = (gap: number) =>
    Array.from(
      { length: Math.floor((pantry.w - 2 * PANTRY_ROOM_PAD + gap) / (sprite + gap)) },
      (_, index) => ({ x: pantry.x + PANTRY_ROOM_PAD + sprite / 2 + index * (sprite + gap), y }),
    );
  const spots = spaced(PANTRY_SPOT_GAP);
  return spots.length < variant.spots ? spaced(PANTRY_SPOT_GAP_TIGHT) : spots;
}
