/*
 * Joins the furniture of all groups into one table and draws a piece by name, on a new canvas of
 * the size the app's metadata gives it.
 */
import {
  type FurnitureName,
  OFFICE_FURNITURE_META,
} from "../../../apps/desktop/src/renderer/pets/art/furniture.ts";
import { Canvas } from "../pixels/canvas.ts";
import { LOUNGE } from "./lounge.ts";
import type { Drawing } from "./materials.ts";
import { PANTRY } from "./pantry.ts";
import { ROOM } from "./room.ts";
import { WORKPLACE } from "./workplace.ts";

/**
 * If two groups had the same name, the later one would win.
 */
const DRAWINGS: Record<FurnitureName, Drawing> = { ...WORKPLACE, ...PANTRY, ...LOUNGE, ...ROOM };

export const FURNITURE_NAMES = Object.keys(DRAWINGS) as FurnitureName[];

export function drawFurniture(name: FurnitureName): Canvas {
  const { w, h } = OFFICE_FURNITURE_META[name];
  const canvas = new Canvas(w, h);
  DRAWINGS[name](canvas);
  return canvas;
}
