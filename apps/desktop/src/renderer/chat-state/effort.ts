import { MOBILE_EFFORTS, type MobileEffort } from "../../shared/conversations.ts";

export const MOBILE_EFFORT_LABELS: Readonly<Record<MobileEffort, string>> = {
  low: "Low",
  medium: "Medium",
  high: "High",
  xhigh: "Extra high",
};

export const DEFAULT_EFFORT_HINT = "The model's usual effort";

/** The level to show where the model doesn't offer the stored one: the next higher, or the next lower. */
export function clampEffortForDisplay(
  stored: string,
  levels: readonly MobileEffort[],
): MobileEffort | null {
  const place = Math.max((MOBILE_EFFORTS as readonly string[]).indexOf(stored), 0);
  const isOffered = (level: MobileEffort) => levels.includes(level);
  return (
    MOBILE_EFFORTS.slice(place).find(isOffered) ??
    MOBILE_EFFORTS.slice(0, place).findLast(isOffered) ??
    null
  );
}
