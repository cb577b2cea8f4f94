import type { WALK_ROW } from "../../../apps/desktop/src/renderer/pets/art/sheets.ts";
import type { Canvas } from "../pixels/canvas.ts";
import type { Eyes, Mouth } from "./face.ts";

export type Facing = keyof typeof WALK_ROW;

/** A hand, outwards and downwards from its shoulder, or so many rows above the keys. */
export type Hand = { readonly out: number; readonly down: number } | { readonly overKeys: number };

/** How a character holds itself in one frame. */
export interface Stance {
  /** The rows of the figure's highest and lowest pixel. */
  readonly top: number;
  readonly ground: number;
  readonly facing: Facing;
  /** Rows by which the legs are longer than at rest. */
  readonly tiptoe?: number;
  readonly lean?: number;
  readonly sway?: number;
  /** On the picture's left and on its right. */
  readonly hands: readonly [Hand, Hand];
  /** How far each foot is ahead, and how far it is raised. */
  readonly steps?: readonly (readonly [ahead: number, up: number])[];
  readonly eyes: Eyes;
  readonly mouth: Mouth;
  /** Something in the air or in the left hand; it is drawn behind that hand. */
  prop?(canvas: Canvas, hand: readonly [x: number, y: number]): void;
}
