import { resolveSheet } from "../../pets/art/resolve.ts";
import type { SheetPose } from "../../pets/art/sheets.ts";

const WARM_POSES: readonly SheetPose[] = ["typing", "idle", "needs", "done", "error", "walk"];

/** The pictures are kept, so that the browser keeps them too. */
const warmed = new Map<string, HTMLImageElement>();

/** Loads every pose of these kinds, so that nobody blinks out at a first step or cheer. */
export function warmSheets(kinds: readonly string[]): void {
  for (const { url } of kinds.flatMap((kind) => WARM_POSES.map((p) => resolveSheet(kind, p)))) {
    if (!warmed.has(url)) warmed.set(url, Object.assign(new Image(), { src: url }));
  }
}
