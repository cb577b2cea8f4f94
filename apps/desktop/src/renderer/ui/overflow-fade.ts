import { type CSSProperties, type RefObject, useEffect, useState } from "react";

/** Fades the last pixels of a list that goes on below its visible edge. */
export function overflowFade(band: number): CSSProperties {
  const maskImage = `linear-gradient(to bottom, black calc(100% - ${band}px), transparent)`;
  return { maskImage, WebkitMaskImage: maskImage };
}

export const OVERFLOW_FADE = overflowFade(16);

/** Zoomed pages scroll to fractions of a pixel and never quite reach the end. */
const END_TOLERANCE = 1;

/** True while more of the list can be scrolled into view from below. */
export function useOverflowFade(list: RefObject<HTMLElement | null>): boolean {
  const [more, setMore] = useState(false);

  useEffect(() => {
    const element = list.current;
    if (!element) return;
    const measure = () =>
      setMore(element.scrollHeight - element.clientHeight - element.scrollTop > END_TOLERANCE);
    const sizes = new ResizeObserver(measure);
    const observeRows = () => {
      sizes.disconnect();
      sizes.observe(element);
      for (const row of element.children) sizes.observe(row);
      measure();
    };
    const rows = new MutationObserver(observeRows);
    observeRows();
    rows.observe(element, { childList: true, subtree: true });
    element.addEventListener("scroll", measure, { passive: true });
    return () => {
      sizes.disconnect();
      rows.disconnect();
      element.removeEventListener("scroll", measure);
    };
  }, [list]);

  return more;
}
