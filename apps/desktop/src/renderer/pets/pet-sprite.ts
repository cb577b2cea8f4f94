/*
 * Builds a pet's record from its kind and its frames, adding a display name, a pace for each mood
 * and that mood's colour.
 */
import type { PetKind } from "./crewlets.ts";
import { MOOD_COLLARS, type PetMood } from "./moods.ts";

export interface PetSprite {
  readonly kind: PetKind;
  readonly name: string;
  readonly moods: Record<PetMood, MoodLoop>;
}

interface MoodLoop {
  /** PNG files as data addresses, in the order of play. */
  readonly frames: readonly string[];
  /**
   * Frames per second; a player has to bring its own pace where this is absent.
   */
  readonly fps?: number;
  readonly collar: string;
}

/**
 * Words written wholly in capitals: "it-support" becomes "IT Support", while "k9-handler" needs no
 * entry to become "K9 Handler".
 */
const CAPITALS = ["it", "swat"];

export function petSprite(kind: PetKind, frames: Record<PetMood, readonly string[]>): PetSprite {
  const loop = (mood: PetMood, fps: number) => ({
    frames: frames[mood],
    fps,
    collar: MOOD_COLLARS[mood],
  });
  const words = kind
    .split("-")
    .map((word) =>
      CAPITALS.includes(word) ? word.toUpperCase() : word.charAt(0).toUpperCase() + word.slice(1),
    );
  return {
    kind,
    name: words.join(" "),
    moods: {
      idle: loop("idle", 5),
      working: loop("working", 10),
      needs: loop("needs", 6),
      done: loop("done", 8),
      error: loop("error", 8),
    },
  };
}
