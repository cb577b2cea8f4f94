import type { PetMood } from "../../../apps/desktop/src/renderer/pets/moods.ts";
import { type Canvas, cycle } from "../pixels/canvas.ts";
import { QUESTION, TICK, WARNING, writing } from "../pixels/signs.ts";
import { stamp } from "../pixels/stamp.ts";

/** One moment of a mood, the same for every pet. */
export interface Beat {
  /** Counts the pictures of what moves by itself, such as steam or a tail. */
  readonly step: number;
  /** How far the upper body has sunk. */
  readonly bob: number;
  /** How far the tool is raised. */
  readonly lift: number;
  readonly eyes: "open" | "shut" | "happy" | "crossed";
  readonly mouth: "smile" | "open" | "frown";
  sign?(canvas: Canvas): void;
}

export type Pet = (canvas: Canvas, beat: Beat) => void;

const beats = (count: number, at: (frame: number) => Beat) =>
  Array.from({ length: count }, (_, frame) => at(frame));
const sign = (art: string, frame: number) => (canvas: Canvas) => stamp(canvas, art, 1, 1 + frame);

export const BEATS: Record<PetMood, readonly Beat[]> = {
  idle: beats(8, (frame) => ({
    step: frame,
    bob: cycle([0, 0, 1, 1], frame),
    lift: cycle([0, 1, 3, 3, 2, 0, 0, 0], frame),
    eyes: frame === 6 ? "shut" : "open",
    mouth: frame === 2 || frame === 3 ? "open" : "smile",
  })),
  working: beats(2, (frame) => ({
    step: frame * 2,
    bob: frame,
    lift: frame * 3,
    eyes: "open",
    mouth: "smile",
    sign: sign(writing(2 + frame * 4), 0),
  })),
  needs: beats(2, (frame) => ({
    step: 0,
    bob: 0,
    lift: frame * 2,
    eyes: "open",
    mouth: "open",
    sign: sign(QUESTION, frame),
  })),
  done: beats(2, (frame) => ({
    step: frame * 2,
    bob: frame,
    lift: 3,
    eyes: "happy",
    mouth: "open",
    sign: sign(TICK, frame),
  })),
  error: beats(2, (frame) => ({
    step: 0,
    bob: 1,
    lift: 0,
    eyes: "crossed",
    mouth: "frown",
    sign: sign(WARNING, frame),
  })),
};
