import { type RefObject, useLayoutEffect, useRef } from "react";
import { type EndFollower, followEnd } from "./follow-end.ts";

/**
 * Makes an area scroll, and count its places from the end of its one child. So when something in it
 * grows or shrinks, the browser keeps the end in sight for a reader who is there, or else the same rows.
 */
export const FROM_END_CLASS =
  "flex flex-col-reverse overflow-y-auto *:min-h-full *:shrink-0 will-change-scroll";

/**
 * Keeps the end of a content in sight until the reader scrolls up. What grows while `source` stays the
 * same, as a card does that is read late, may stand anywhere: a glide would take along the rows below
 * it. The scroller has `FROM_END_CLASS`, and its child clips the content.
 */
export function useFollowEnd(
  scroller: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  source: unknown,
): RefObject<EndFollower | undefined> {
  const follower = useRef<EndFollower>(undefined);

  useLayoutEffect(() => {
    if (!scroller.current || !content.current) return;
    follower.current = followEnd(scroller.current, content.current);
    return follower.current.stop;
  }, [scroller, content]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: its change is the occasion
  useLayoutEffect(() => follower.current?.noteNews(), [source]);

  return follower;
}
