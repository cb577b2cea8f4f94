import { type RefObject, useLayoutEffect, useRef } from "react";
import { type EndFollower, followEnd } from "./follow-end.ts";

/**
 * An area that scrolls. Its one child has the content, and below that the end (`END_CLASS`). The browser
 * keeps in its place what it finds first: the lines or, where they don't count, the end.
 */
export const FOLLOWED_CLASS =
  "overflow-y-auto will-change-scroll *:min-h-full data-keeps-end:*:*:not-last:[overflow-anchor:none]";

/** It is no "::after", which would cut off for screen readers what takes the focus above it: see `chat.tsx`. */
export const END_CLASS = "pointer-events-none -mt-6 h-6 shrink-0";

/**
 * Keeps the end of a content in sight until the reader scrolls up. What grows while `source` stays the
 * same, as a card does that is read late, may stand anywhere: a glide would take along the rows below
 * it. The scroller has `FOLLOWED_CLASS`.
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
  useLayoutEffect(() => follower.current?.showNews(), [source]);

  return follower;
}
