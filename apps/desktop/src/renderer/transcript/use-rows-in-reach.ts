import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";

const FIRST_ROWS = 24;
const MORE_ROWS = 12;
/** How far above the visible part rows are put in place before the reader gets there. */
const REACH = "1500px";

interface Row {
  readonly key: string;
}

/**
 * A long conversation opens with its newest rows. The older ones follow as the reader scrolls up,
 * and stay from then on: what was opened or typed in them is not lost.
 */
export function useRowsInReach<T extends Row>(
  rows: readonly T[],
  scrollContainer: RefObject<HTMLElement | null>,
): { readonly inReach: readonly T[]; readonly edge: RefObject<HTMLDivElement | null> } {
  const edge = useRef<HTMLDivElement>(null);
  const [oldest, setOldest] = useState<string>();
  const known = rows.findIndex(({ key }) => key === oldest);
  const start = known < 0 ? Math.max(0, rows.length - FIRST_ROWS) : known;
  const first = rows[start]?.key;
  if (known < 0 && first !== oldest) setOldest(first);

  const addOlder = useEffectEvent((container: HTMLElement) => {
    const row = edge.current?.nextElementSibling;
    const top = row?.getBoundingClientRect().top ?? 0;
    flushSync(() => setOldest(rows[Math.max(0, start - MORE_ROWS)]?.key));
    // The browser keeps the visible rows in their place by itself, except at the very top.
    if (container.scrollTop > 0 || !row) return;
    container.scrollTop += row.getBoundingClientRect().top - top;
  });

  const hasOlder = start > 0;
  useEffect(() => {
    const container = scrollContainer.current;
    if (!hasOlder || !first || !container || !edge.current) return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) addOlder(container);
      },
      { root: container, rootMargin: `${REACH} 0px 0px` },
    );
    observer.observe(edge.current);
    return () => observer.disconnect();
  }, [hasOlder, first, scrollContainer]);

  return { inReach: rows.slice(start), edge };
}
