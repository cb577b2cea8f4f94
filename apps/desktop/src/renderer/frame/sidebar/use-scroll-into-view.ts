import { type RefObject, useEffect, useRef } from "react";
import { prefersReducedMotion } from "../../lib/reduced-motion.ts";

/** Brings a row into sight whenever it becomes the selected one. */
export function useScrollIntoView<T extends Element>(selected: boolean): RefObject<T | null> {
  const row = useRef<T>(null);
  const isNew = useRef(true);
  useEffect(() => {
    // While a list scrolls, rows that grow above push it on: after a start they do, as agents tell
    // what they are at.
    const behavior = isNew.current || prefersReducedMotion() ? "instant" : "smooth";
    isNew.current = false;
    // Whoever has just unfolded its list would lose what was pressed from sight.
    const unfolded = document.activeElement?.closest("[aria-expanded=true]")?.closest("li");
    if (!selected || unfolded?.contains(row.current)) return;
    row.current?.scrollIntoView({ block: "nearest", behavior });
  }, [selected]);
  return row;
}
