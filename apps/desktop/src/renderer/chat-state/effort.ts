import { MOBILE_EFFORTS, type MobileEffort } from "../../shared/conversations.ts";

const MOBILE_EFFORT_LABELS: Readonly<Record<string, string | undefined>> = {
  low: "Low",
  medium: "Medium",
  high: "High",
  xhigh: "Extra high",
};

/** A newer HQ may offer further levels, which go by its own word. */
export const effortLabel = (effort: MobileEffort | null): string =>
  effort === null ? "Default" : (MOBILE_EFFORT_LABELS[effort] ?? effort);

export const DEFAULT_EFFORT_HINT = "The model's usual effort";

/** The level to show where the model doesn't offer the stored one: the next higher, or the next lower. */
export function clampEffortForDisplay(
  stored: string,
  levels: readonly MobileEffort[],
): MobileEffort | null {
  const same = levels.find((level) => level === stored);
  if (same) return same;
  const place = Math.max((MOBILE_EFFORTS as readonly string[]).indexOf(stored), 0);
  const isOffered = (level: MobileEffort) => levels.includes(level);
  return (
    MOBILE_EFFORTS.slice(place).find(isOffered) ??
    MOBILE_EFFORTS.slice(0, place).findLast(isOffered) ??
    null
  );
}
