import { type RefObject, useEffect, useRef } from "react";
import { onHqSwitch } from "../../lib/hq-store.ts";
import { prefersReducedMotion } from "../../lib/reduced-motion.ts";

/** Of the selected rows since the start, or since another HQ came. */
let isFirst = true;
onHqSwitch(() => {
  isFirst = true;
});

/** Brings a row into sight whenever it becomes the selected one. */
export function useScrollIntoView<T extends Element>(selected: boolean): RefObject<T | null> {
  const row = useRef<T>(null);
  useEffect(() => {
    // When its list has just been unfolded, scrolling to the row would take what was pressed out of sight.
    const unfolded = document.activeElement?.closest("[aria-expanded=true]")?.closest("li");
    if (!selected || !row.current || unfolded?.contains(row.current)) return;
    if (!isFirst) return bringToSight(row.current);
    isFirst = false;
    return keepInSight(row.current);
  }, [selected]);
  return row;
}

/**
 * Shows all that was unfolded at a pressed row, or as much as fits below the row. What opens by itself
 * doesn't scroll the list.
 */
export function useUnfoldedInView(row: RefObject<HTMLElement | null>, isOpen: boolean): void {
  useEffect(() => {
    const item = row.current?.closest("li");
    if (isOpen && item && row.current === document.activeElement) bringToSight(item);
  }, [row, isOpen]);
}

function bringToSight(element: Element): void {
  const behavior = prefersReducedMotion() ? "instant" : "smooth";
  element.scrollIntoView({ block: "nearest", behavior });
}

const TOUCHES = ["wheel", "pointerdown", "keydown"];

/**
 * After a start the rows above grow, as each agent tells what it is at. Until the user does something
 * the row stays in sight all the same.
 */
function keepInSight(row: Element): () => void {
  const show = () => {
    const { top } = row.getBoundingClientRect();
    row.scrollIntoView({ block: "nearest", behavior: "instant" });
    return row.getBoundingClientRect().top !== top;
  };
  const watch = new IntersectionObserver(
    (sights) => {
      if (sights.at(-1)?.intersectionRatio === 1 || !show()) return;
      // When rows grow again before the next look, the observer sees no change and says nothing.
      watch.unobserve(row);
      watch.observe(row);
    },
    { threshold: 1 },
  );
  const end = () => {
    watch.disconnect();
    for (const touch of TOUCHES) document.removeEventListener(touch, end, true);
  };
  show();
  watch.observe(row);
  for (const touch of TOUCHES) document.addEventListener(touch, end, true);
  return end;
}
