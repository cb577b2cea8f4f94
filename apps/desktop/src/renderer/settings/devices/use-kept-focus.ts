import { type RefObject, useEffect, useRef } from "react";

/**
 * A button that makes room for what it brought about takes the focus with it. So whenever `shown`
 * changes and the focus is nowhere, the element gets it, and is scrolled into view.
 */
export function useKeptFocus<Target extends HTMLElement>(shown: unknown): RefObject<Target | null> {
  const target = useRef<Target>(null);
  const before = useRef(shown);
  useEffect(() => {
    if (before.current === shown) return;
    before.current = shown;
    const focused = document.activeElement;
    const isLost = focused === document.body || focused?.matches(":disabled");
    if (!isLost && focused !== target.current) return;
    target.current?.focus({ preventScroll: true });
    target.current?.scrollIntoView({ block: "nearest" });
  }, [shown]);
  return target;
}
