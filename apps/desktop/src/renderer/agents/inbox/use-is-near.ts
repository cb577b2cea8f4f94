import { type RefObject, useEffect, useState } from "react";

/**
 * Whether the card is in sight, or would be soon: a long inbox may hold hundreds, and each open chat has
 * a connection of its own.
 */
export function useIsNear(element: RefObject<HTMLElement | null>): boolean {
  const [isNear, setIsNear] = useState(false);
  useEffect(() => {
    if (!element.current) return;
    const observer = new IntersectionObserver(
      (entries) => setIsNear(entries.at(-1)?.isIntersecting ?? false),
      // Read only once it is in sight, it would move what the user is about to press below it.
      { scrollMargin: "100% 0px" },
    );
    observer.observe(element.current);
    return () => observer.disconnect();
  }, [element]);
  return isNear;
}
