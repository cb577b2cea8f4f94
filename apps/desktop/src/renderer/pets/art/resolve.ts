/*
 * Finds the picture for a character's pose or a piece of furniture and joins it with its measures.
 * Both need an entry in a table and a file at the matching path; with one alone the lookup counts
 * as failed. A character then tries simpler poses and at last gets a transparent frame, so callers
 * can always draw a sheet. Furniture gives undefined instead, which callers must handle.
 */
import { type FurnitureTable, OFFICE_FURNITURE_META } from "./furniture.ts";
import {
  OFFICE_KINDS,
  OFFICE_SHEETS,
  type Pose,
  type SheetMeta,
  type SheetTable,
} from "./sheets.ts";

export interface SpriteSheet extends SheetMeta {
  readonly url: string;
}

export interface FurnitureArt {
  readonly url: string;
  readonly w: number;
  readonly h: number;
  readonly foot: number;
}

type UrlOf = (path: string) => string | undefined;

const TRANSPARENT_PNG =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAAC0lEQVR4nGNgAAIAAAUAAXpeqz8AAAAASUVORK5CYII=";
const DEFAULT_FRAME = 92;

/**
 * The chain must end: "idle" has no entry here, and a loop would make the lookup recurse without
 * end.
 */
const POSE_FALLBACK: Partial<Record<Pose, Pose>> = {
  typing: "seated",
  seated: "idle",
  walk: "idle",
  needs: "idle",
  done: "idle",
  error: "idle",
};

/**
 * The bundler collects the addresses at build time, and `eager` makes them available without
 * waiting. The keys are paths relative to this folder, so the paths built below must have the same
 * form.
 */
const urls = import.meta.glob<string>("./assets/*/*.png", { eager: true, import: "default" });
const urlOf: UrlOf = (path) => urls[path];

export const resolveSheet = createResolveSheet(OFFICE_SHEETS, OFFICE_KINDS, urlOf);

export function createResolveSheet(
  sheets: SheetTable,
  kinds: readonly string[],
  urlOf: UrlOf,
): (kind: string, pose: Pose) => SpriteSheet {
  // Made once, so every failed lookup of this resolver returns the same object.
  const missing = emptySheet(sheets, kinds);
  return function resolve(kind, pose): SpriteSheet {
    const meta = sheets[kind]?.[pose];
    const url = urlOf(`./assets/${kind}/${pose}.png`);
    // Measures and address come from the same pose; a fallback's picture cut by another pose's
    // frames would be wrong.
    if (meta && url) return { ...meta, url };
    const next = POSE_FALLBACK[pose];
    return next ? resolve(kind, next) : missing;
  };
}

export function resolveFurniture(name: string): FurnitureArt | undefined {
  const furniture: FurnitureTable = OFFICE_FURNITURE_META;
  const size = furniture[name];
  const url = urlOf(`./assets/furniture/${name}.png`);
  return size && url ? { url, w: size.w, h: size.h, foot: size.foot ?? 0 } : undefined;
}

/** Nothing to see, in the room that a character would take. */
function emptySheet(sheets: SheetTable, [first = ""]: readonly string[]): SpriteSheet {
  // The first kind's idle frame stands for all: 64 by 64 gives a baseline of 63, the last row
  // counted from 0.
  const { frameW = DEFAULT_FRAME, frameH = DEFAULT_FRAME } = sheets[first]?.idle ?? {};
  return {
    url: TRANSPARENT_PNG,
    frameW,
    frameH,
    frames: 1,
    rows: 1,
    fps: 1,
    baseline: frameH - 1,
    top: 0,
  };
}
