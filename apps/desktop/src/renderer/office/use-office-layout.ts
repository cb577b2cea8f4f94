/*
 * Turns an element's inner size and a count into a room layout. The first measurement runs before
 * the browser paints, and later ones come from a resize observer by way of a timer. A new size or
 * count leads to a new layout; other renders reuse the last one.
 */
import { type RefObject, useLayoutEffect, useMemo, useState } from "react";
import { reuse } from "../lib/reuse.ts";
import { computeLayout, FALLBACK_VIEWPORT, type OfficeLayout } from "./room/layout.ts";

const RESIZE_DEBOUNCE_MS = 100;

/** The room for so many characters in an element; it follows a resize once that pauses. */
export function useOfficeLayout(viewport: RefObject<HTMLElement | null>, n: number): OfficeLayout {
  const [size, setSize] = useState(FALLBACK_VIEWPORT);

  useLayoutEffect(() => {
    const element = viewport.current;
    if (!element) return;
    const measure = () => {
      const { clientWidth: w, clientHeight: h } = element;
      // An element that is not displayed measures 0 by 0; the last usable size then stays in
      // force.
      if (w > 0 && h > 0) setSize((known) => reuse(known, { w, h }));
    };
    let timer: ReturnType<typeof setTimeout> | undefined;
    const sizes = new ResizeObserver(() => {
      // Each notice restarts the wait: resizes at 0, 50 and 90 ms give one measurement, at 190 ms.
      clearTimeout(timer);
      timer = setTimeout(measure, RESIZE_DEBOUNCE_MS);
    });
    measure();
    sizes.observe(element);
    return () => {
      sizes.disconnect();
      // Without this, a pending timer would still measure the element after the effect has ended.
      clearTimeout(timer);
    };
  }, [viewport]);

  return useMemo(() => computeLayout(size, n), [size, n]);
}
