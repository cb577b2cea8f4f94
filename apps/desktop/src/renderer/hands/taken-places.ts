/** When something else takes the place of what is about to be pressed, the hand can't stop so soon. */
export const UNNOTICED_MS = 500;

interface Left {
  readonly area: Element;
  readonly what: Element | null;
  readonly place: DOMRect;
  readonly at: number;
}

/** What has left its place by itself, and where in the window that was. */
const left = new Set<Left>();

/** Answers how to take it back. */
export function leavePlace(area: Element, what: Element | null, place: DOMRect): () => void {
  const at = performance.now();
  for (const old of left) if (at - old.at > UNNOTICED_MS) left.delete(old);
  const entry = { area, what, place, at };
  left.add(entry);
  return () => left.delete(entry);
}

/** A list that closes up may scroll its page by itself, so soon after. */
const OWN_SCROLL_MS = 40;

/** After scrolling the user has seen what lies where. */
export function lookAnew(): void {
  const now = performance.now();
  for (const old of left) if (now - old.at > OWN_SCROLL_MS) left.delete(old);
}

/** Whether something else was there when the press was decided on. */
export const isTakenPlace = ({ target, timeStamp, clientX, clientY }: MouseEvent): boolean =>
  target instanceof Element &&
  [...left].some(
    ({ area, what, place: { left, right, top, bottom }, at }) =>
      timeStamp - at < UNNOTICED_MS &&
      area.contains(target) &&
      !what?.contains(target) &&
      clientX >= left &&
      clientX <= right &&
      clientY >= top &&
      clientY <= bottom,
  );
