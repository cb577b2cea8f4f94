import type { FurnitureName } from "../../pets/art/furniture.ts";
import type { OfficeRect, Size } from "./layout.ts";

/** In art pixels: between neighbours, from the scene's edges, and a rug's reach before its piece. */
export const GAP = 4;
export const EDGE_PAD = 4;
export const RUG_FRONT = 4;

const RUG: FurnitureName = "rug";
const UNIQUE: readonly FurnitureName[] = ["meeting-table", "coat-stand"];

/** In art pixels; nothing for a piece without a picture, which is never placed. */
export type SizeOf = (name: FurnitureName) => Size | undefined;

export interface DecorPiece extends OfficeRect {
  readonly name: FurnitureName;
  readonly on: "wall" | "floor" | "rug";
}

/** A stretch of the scene from left to right. */
export interface Interval {
  readonly left: number;
  readonly right: number;
}

export type Placer = ReturnType<typeof createPlacer>;

/** Stands pieces on the floor of one room, which has only one of some. */
export function createPlacer(sizeOf: SizeOf, px: number) {
  const gap = GAP * px;
  const placed = new Set<FurnitureName>();

  function scaled(name: FurnitureName): Size | undefined {
    const size = sizeOf(name);
    return size && { w: size.w * px, h: size.h * px };
  }

  function ready(name: FurnitureName, maxH: number): Size | undefined {
    const size = UNIQUE.includes(name) && placed.has(name) ? undefined : scaled(name);
    return size && size.h <= maxH ? size : undefined;
  }

  function put(name: FurnitureName, size: Size, x: number, feet: number): DecorPiece {
    placed.add(name);
    return { name, ...size, on: "floor", x, y: feet - size.h };
  }

  return {
    /** In a row from one end; what doesn't fit is passed over. */
    stand(
      names: readonly FurnitureName[],
      free: Interval,
      feet: number,
      from: "left" | "right",
      maxH = Number.POSITIVE_INFINITY,
    ): DecorPiece[] {
      let used = 0;
      return names.flatMap((name) => {
        const size = ready(name, maxH);
        if (!size || used + size.w + gap > widthOf(free)) return [];
        const x = from === "left" ? free.left + used : free.right - used - size.w;
        used += size.w + gap;
        return [put(name, size, x, feet)];
      });
    },

    /** The first one that fits, in the middle. */
    centre(
      names: readonly FurnitureName[],
      free: Interval,
      feet: number,
      maxH = Number.POSITIVE_INFINITY,
    ): DecorPiece | undefined {
      for (const name of names) {
        const size = ready(name, maxH);
        if (!size || size.w + 2 * gap > widthOf(free)) continue;
        return put(name, size, free.left + Math.floor((widthOf(free) - size.w) / 2), feet);
      }
      return undefined;
    },

    rugUnder(piece: DecorPiece, free: Interval): DecorPiece | undefined {
      const size = scaled(RUG);
      if (!size || size.w <= piece.w || size.w > widthOf(free)) return undefined;
      const centred = piece.x + Math.floor(piece.w / 2) - Math.floor(size.w / 2);
      const x = Math.min(Math.max(centred, free.left), free.right - size.w);
      return { name: RUG, ...size, on: "rug", x, y: piece.y + piece.h + RUG_FRONT * px - size.h };
    },
  };
}

/** What the bands leave of a span: the widest first, and of equal ones the one further right. */
export function clearIntervals(span: Interval, bands: readonly Interval[]): Interval[] {
  const crossing = bands.filter(({ left, right }) => right > span.left && left < span.right);
  const clear: Interval[] = [];
  let left = span.left;
  for (const band of crossing.sort((a, b) => a.left - b.left)) {
    clear.push({ left, right: band.left });
    left = Math.max(left, band.right);
  }
  return [...clear, { left, right: span.right }]
    .filter((stretch) => widthOf(stretch) > 0)
    .sort((a, b) => widthOf(b) - widthOf(a) || b.left - a.left);
}

const widthOf = ({ left, right }: Interval): number => right - left;
