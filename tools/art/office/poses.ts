/*
 * Turns a pose and a frame number into a stance, has the character drawn in it, and joins the
 * frames into a sheet. Each pose starts from the bounds of its sheet and moves top and ground
 * within them, so the height a sheet has to spare decides how far a figure can jump. Movements are
 * short lists read by frame number, and props are callbacks that run while the character is being
 * drawn.
 */
import {
  OFFICE_SHEETS,
  type OfficeKind,
  type SheetMeta,
  type SheetPose,
  WALK_ROW,
} from "../../../apps/desktop/src/renderer/pets/art/sheets.ts";
import { type Canvas, cycle, grid } from "../pixels/canvas.ts";
import { QUESTION, SPARKLE, SWEAT, TICK, TWINKLE, WARNING, writing } from "../pixels/signs.ts";
import { stamp, stampCentred } from "../pixels/stamp.ts";
import { drawCharacter } from "./character.ts";
import type { Facing, Hand, Stance } from "./stance.ts";

/** What a pose knows of its sheet. `spare` is how much taller it is than the character at rest. */
interface Bounds {
  readonly top: number;
  readonly ground: number;
  /**
   * Zero for typing, the sheet that the others are compared with.
   */
  readonly spare: number;
  readonly facing: Facing;
}

const AT_REST: Hand = { out: 3, down: 4 };
const hand = (out: number, down: number): Hand => ({ out, down });

const POSES: Record<SheetPose, (frame: number, bounds: Bounds) => Stance> = {
  // The first frame is also the still picture of someone who sits at a desk.
  idle: (frame, bounds) => ({
    ...bounds,
    top: bounds.top + cycle([1, 1, 0, 0, 0, 1, 1, 1], frame),
    sway: cycle([0, 0, 0, 1, 1, 1, 0, 0], frame),
    hands: [AT_REST, AT_REST],
    eyes: frame === 6 ? "shut" : "open",
    mouth: "smile",
  }),

  typing: (frame, bounds) => ({
    ...bounds,
    top: bounds.top + cycle([0, 0, 1, 1], frame),
    hands: [{ overKeys: cycle([3, 0, 2, 0], frame) }, { overKeys: cycle([0, 3, 0, 2], frame) }],
    eyes: "down",
    mouth: frame < 4 ? "smile" : "tongue",
    // Starts at stage 3, so the still first frame already shows some writing.
    prop: (canvas) => stamp(canvas, writing((frame + 3) % 8), 1, bounds.top + 1),
  }),

  needs: (frame, bounds) => ({
    ...bounds,
    top: bounds.top + cycle([0, 0, 1, 1], frame),
    sway: cycle([-1, -1, 0, 0, 1, 1, 0, 0], frame),
    hands: [
      hand(cycle([7, 7, 6, 5, 4, 4, 5, 6], frame), -4),
      hand(cycle([5, 6, 7, 6], frame), cycle([-8, -7, -5, -7], frame)),
    ],
    eyes: "wide",
    mouth: frame < 4 ? "call" : "small",
    prop(canvas, [x, y]) {
      // The sign floats 17 rows above the hand, but never above the sheet's top.
      const top = Math.max(bounds.top + 1, y - 17 + cycle([0, 0, 1, 1], frame));
      // The stick runs from top + 7 to the hand: with y 30 and top 13 it has 11 rows, 20 to 30.
      // The hand must not be higher than top + 6, as `repeat` throws on a negative count.
      stampCentred(canvas, "dd ".repeat(y - top - 6), x, top + 7);
      stampCentred(canvas, QUESTION, Math.max(7, x - 1), top);
    },
  }),

  done(frame, bounds) {
    // The share of the spare height that is jumped. With spare 10, a value of 1 lifts top and
    // ground by 10 from rest, while -0.4 lowers the top by 4 and leaves the ground, which is the
    // crouch on landing.
    const height = cycle([0.5, 1, 1, 0.5, 0, -0.4, 0, 0], frame);
    const up = hand(
      cycle([6, 5, 5, 6, 7, 7, 7, 6], frame),
      cycle([-8, -10, -10, -8, -6, -3, -5, -7], frame),
    );
    return {
      ...bounds,
      top: bounds.top + Math.round((1 - height) * bounds.spare),
      ground: bounds.ground - Math.round(Math.max(0, height) * bounds.spare),
      sway: cycle([1, 1, 0, -1, -1, 0, 0, 0], frame),
      hands: [up, up],
      eyes: "happy",
      mouth: "laugh",
      prop(canvas) {
        stamp(canvas, TICK, 3, bounds.top + 2 + cycle([1, 0, 0, 1, 2, 2, 2, 2], frame));
        stampCentred(
          canvas,
          frame % 4 < 2 ? SPARKLE : TWINKLE,
          57.5,
          bounds.top + (frame % 4 < 2 ? 10 : 11),
        );
        // Each piece falls two rows a frame and starts again after 16, so eight frames close the
        // loop. Counting from the sheet's ground keeps the confetti apart from the jump.
        for (const [i, colour] of ["pp", "cc", "yy", "ll"].entries()) {
          stamp(
            canvas,
            colour,
            cycle([3, 59, 7, 55], i),
            bounds.ground - 26 + ((frame * 2 + i * 5) % 16),
          );
        }
      },
    };
  },

  error: (frame, bounds) => ({
    ...bounds,
    top: bounds.top + cycle([0, 0, 1, 2, 2, 2, 1, 0], frame),
    lean: cycle([0, -1, 0, 1, 0, 0, 0, 0], frame),
    sway: cycle([0, 1, 0, -1, 0, 0, 0, 0], frame),
    hands: [hand(2, 5), hand(2, 5)],
    eyes: "crossed",
    mouth: "frown",
    prop(canvas) {
      stamp(canvas, WARNING, 2, bounds.top + 2 + (frame % 2));
      // The drop falls from row 9 to 15 under the top in four frames and then starts again.
      stamp(canvas, SWEAT, 53, bounds.top + 9 + (frame % 4) * 2);
    },
  }),

  // Two steps, each with a hop as high as the sheet leaves room for.
  walk(frame, bounds) {
    // Shares out the spare height: hop first, then stretch, and tiptoe takes the rest, at least 1.
    // Spare 6 gives 3, 2 and 1; spare 10 gives 4, 2 and 4.
    const hop = Math.min(4, Math.max(1, Math.round(bounds.spare * 0.5)));
    const stretch = Math.min(2, Math.max(0, bounds.spare - hop));
    const sideways = bounds.facing === "east" || bounds.facing === "west";
    const swing = cycle([1, 0.5, -0.5, -1, -0.5, 0.5], frame);
    // A foot is off the ground in the last part of its six frames. The feet use it three frames
    // apart, so they alternate.
    const raised = (step: number) => cycle([0, 0, 0, sideways ? 0 : 1, 2, 2], step);
    const arm = (ahead: number) =>
      sideways ? hand(Math.round(ahead * 3), 4) : hand(3, 3 + Math.round(ahead * 2));
    return {
      ...bounds,
      top: bounds.top + cycle([hop + stretch, 0, Math.floor(hop / 2)], frame),
      ground: bounds.ground - cycle([0, hop, Math.floor(hop / 2)], frame),
      tiptoe: Math.min(4, Math.max(1, bounds.spare - hop - stretch)),
      lean: sideways ? 0 : cycle([0, -1, -1, 0, 1, 1], frame),
      sway: cycle([0, 1, 1, 0, -1, -1], frame),
      steps: [
        [Math.round(-swing * 5), raised(frame + 3)],
        [Math.round(swing * 5), raised(frame)],
      ],
      hands: [arm(swing), arm(sideways ? swing : -swing)],
      eyes: "open",
      mouth: "smile",
    };
  },
};

export const SHEET_POSES = Object.keys(POSES) as SheetPose[];

/** The frames of a pose from left to right: one row, or one for each facing. */
export function drawSheet(kind: OfficeKind, pose: SheetPose): Canvas {
  const { rows, frames } = OFFICE_SHEETS[kind][pose];
  // The order of the keys in WALK_ROW decides which facing each row shows. A pose with one row
  // takes the first key.
  const facings = (Object.keys(WALK_ROW) as Facing[]).slice(0, rows);
  return grid(
    facings.map((facing) =>
      Array.from({ length: frames }, (_, frame) => drawFrame(kind, pose, frame, facing)),
    ),
  );
}

export function drawFrame(
  kind: OfficeKind,
  pose: SheetPose,
  frame = 0,
  facing: Facing = "south",
): Canvas {
  const sheet = OFFICE_SHEETS[kind][pose];
  // Typing counts as the height at rest, so spare is what this sheet has beyond it.
  const spare = figureHeight(sheet) - figureHeight(OFFICE_SHEETS[kind].typing);
  return drawCharacter(
    kind,
    POSES[pose](frame, { top: sheet.top, ground: sheet.baseline, spare, facing }),
  );
}

function figureHeight({ baseline, top }: SheetMeta): number {
  // Both rows belong to the figure, hence the 1: top 10 and baseline 59 make 50 rows.
  return baseline - top + 1;
}
