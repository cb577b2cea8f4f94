import {
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { flushSync } from "react-dom";
import type { ConversationProjection } from "../chat-state/projection/model.ts";
import { entryId } from "../chat-state/projection/timeline.ts";
import { selectsPage } from "../hands/is-chord.ts";

/** In entries. */
const STEP = 6;
/** How far above the visible part entries are put in place before the reader gets there. */
const REACH = "1500px";
/** A chat may stay open for weeks: of more entries than this, only the newer half stays in place. */
const MOST_IN_PLACE = 100;

/**
 * A long conversation opens with its newest entries. The older ones follow as the reader scrolls up,
 * and stay for as long as nobody is back at the end: what was opened or typed in them is not lost.
 *
 * Answers where the entries in reach begin, and a ref for an element right above them.
 */
export function useReach(
  projection: ConversationProjection,
  scrollContainer: RefObject<HTMLElement | null>,
): readonly [start: number, edge: RefObject<HTMLDivElement | null>] {
  const { timeline } = projection;
  const edge = useRef<HTMLDivElement>(null);
  const [oldest, setOldest] = useState<string>();
  const idAt = (place: number) => timeline[place] && entryId(timeline[place]);
  const known = timeline.findIndex((entry) => entryId(entry) === oldest);
  const start = known < 0 ? Math.max(0, timeline.length - STEP) : known;
  const first = idAt(start);
  if (first !== oldest) setOldest(first);

  const addOlder = useEffectEvent((count: number) => setOldest(idAt(Math.max(0, start - count))));
  const addAll = () => flushSync(() => setOldest(idAt(0)));
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    const { key, target } = event;
    const container = scrollContainer.current;
    const isTyping = target instanceof Element && target.matches("input, textarea");
    if (!container || isTyping) return;
    if (selectsPage(event)) addAll();
    if ((key !== "Home" && key !== "End") || hasOwnEnd(target, container)) return;
    // The browser would glide to where it takes the end to be, but the rows' sizes turn out on the way.
    event.preventDefault();
    if (key === "Home") addAll();
    container.scrollTop = key === "Home" ? 0 : container.scrollHeight;
  });
  useEffect(() => {
    const container = scrollContainer.current;
    container?.addEventListener("keydown", onKeyDown);
    return () => container?.removeEventListener("keydown", onKeyDown);
  }, [scrollContainer]);

  const makeRoom = useEffectEvent((length: number) => {
    const { scrollTop = 0, scrollHeight = 0, clientHeight = 0 } = scrollContainer.current ?? {};
    const isAtEnd = scrollHeight - clientHeight - scrollTop < 2;
    const isSelecting = getSelection()?.type === "Range";
    if (length - start <= MOST_IN_PLACE || !isAtEnd || isSelecting) return;
    setOldest(idAt(length - MOST_IN_PLACE / 2));
  });
  // Only as an entry comes, or those that the reader has just asked for would go at once.
  useEffect(() => makeRoom(timeline.length), [timeline.length]);

  // The browser keeps the rows in their place while older ones come in above, but not at the very beginning.
  const top = useRef<Element>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: its change is the occasion
  useLayoutEffect(() => {
    const [container, before] = [scrollContainer.current, top.current];
    top.current = edge.current?.nextElementSibling ?? null;
    if (!container || !top.current || !before?.isConnected || container.scrollTop > 0) return;
    container.scrollTop =
      before.getBoundingClientRect().top - top.current.getBoundingClientRect().top;
  }, [oldest, timeline[0]]);

  const hasOlder = start > 0;
  // Short ones may not fill the window: those above would then push them down once they have been seen.
  // biome-ignore lint/correctness/useExhaustiveDependencies: its change is the occasion
  useLayoutEffect(() => {
    const rows = edge.current?.parentElement;
    // As many again each time: React draws only 50 times in a row, and hundreds may be of no height.
    if (hasOlder && rows && rows.offsetHeight < innerHeight) addOlder(timeline.length - start);
  }, [start]);
  useEffect(() => {
    const container = scrollContainer.current;
    if (!hasOlder || !first || !container || !edge.current) return;
    const observer = new IntersectionObserver(
      ([entry]) => {
        if (entry?.isIntersecting) addOlder(STEP);
      },
      { root: container, rootMargin: `${REACH} 0px 0px` },
    );
    observer.observe(edge.current);
    return () => observer.disconnect();
  }, [hasOlder, first, scrollContainer]);

  return [start, edge];
}

/** A long log or file that has the focus, or holds what has it, goes to its own end. */
function hasOwnEnd(target: EventTarget | null, container: HTMLElement): boolean {
  if (!(target instanceof Element) || target === container) return false;
  const isLong = target.scrollHeight > target.clientHeight;
  const scrolls = isLong && /auto|scroll/.test(getComputedStyle(target).overflowY);
  return scrolls || hasOwnEnd(target.parentElement, container);
}
