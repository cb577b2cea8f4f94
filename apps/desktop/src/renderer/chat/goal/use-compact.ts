import { type RefObject, useEffect, useState } from "react";

const COMPACT_WIDTH = 900;

export function useCompact(element: RefObject<HTMLElement | null>): boolean {
  const isNarrow = () => (element.current?.clientWidth || COMPACT_WIDTH) < COMPACT_WIDTH;
  const [isCompact, setCompact] = useState(isNarrow);
  useEffect(() => {
    if (!element.current) return;
    const sizes = new ResizeObserver(([size]) =>
      setCompact((size?.contentRect.width || COMPACT_WIDTH) < COMPACT_WIDTH),
    );
    sizes.observe(element.current);
    return () => sizes.disconnect();
  }, [element]);
  return isCompact;
}
