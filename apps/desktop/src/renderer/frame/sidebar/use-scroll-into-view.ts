import { type RefObject, useEffect, useRef } from "react";
import { prefersReducedMotion } from "../../lib/reduced-motion.ts";

/** Brings a row into sight whenever it becomes the selected one. */
export function useScrollIntoView<T extends Element>(selected: boolean): RefObject<T | null> {
  const row = useRef<T>(null);
  useEffect(() => {
    // Whoever has just unfolded its list would lose what was pressed from sight.
    const unfolded = document.activeElement?.closest("[aria-expanded=true]")?.closest("li");
    if (!selected || unfolded?.contains(row.current)) return;
    const behavior = prefersReducedMotion() ? "instant" : "smooth";
    row.current?.scrollIntoView({ block: "nearest", behavior });
  }, [selected]);
  return row;
}
