import { type RefObject, useEffect, useEffectEvent, useRef, useState } from "react";
import { flushSync } from "react-dom";
import type { TimelineEntry } from "../chat-state/projection/model.ts";

const FIRST_ENTRIES = 24;
const MORE_ENTRIES = 12;
/** How far above the visible part entries are put in place before the reader gets there. */
const REACH = "1500px";

/**
 * A long conversation opens with its newest entries. The older ones follow as the reader scrolls up,
 * and stay from then on: what was opened or typed in them is not lost.
 *
 * Answers where the entries in reach begin, and a ref for an element right above them.
 */
export function useReach(
  timeline: readonly TimelineEntry[],
  scrollContainer: RefObject<HTMLElement | null>,
): readonly [start: number, edge: RefObject<HTMLDivElement | null>] {
  const edge = useRef<HTMLDivElement>(null);
  const [oldest, setOldest] = useState<string>();
  const known = timeline.findIndex((entry) => idOf(entry) === oldest);
  const start = known < 0 ? Math.max(0, timeline.length - FIRST_ENTRIES) : known;
  const first = idOf(timeline[start]);
  if (first !== oldest) setOldest(first);

  const addOlder = useEffectEvent((container: HTMLElement) => {
    const row = edge.current?.nextElementSibling;
    const top = row?.getBoundingClientRect().top ?? 0;
    flushSync(() => setOldest(idOf(timeline[Math.max(0, start - MORE_ENTRIES)])));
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

  return [start, edge];
}

function idOf(entry: TimelineEntry | undefined): string | undefined {
  if (entry?.kind === "input") return entry.inputId;
  return entry?.kind === "message" ? entry.messageId : entry?.assistantMessageId;
}
