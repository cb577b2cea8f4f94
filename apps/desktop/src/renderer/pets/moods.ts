export const PET_MOODS = ["idle", "working", "needs", "done", "error"] as const;
export type PetMood = (typeof PET_MOODS)[number];

/** A mood's colour, on a pet and on the office's badges. */
export const MOOD_COLLARS: Record<PetMood, string> = {
  idle: "#9aa0a6",
  working: "#3da5d9",
  needs: "#f5c518",
  done: "#34c759",
  error: "#f87171",
};
