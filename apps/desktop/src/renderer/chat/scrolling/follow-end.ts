import { prefersReducedMotion } from "../../lib/reduced-motion.ts";
import { createGlide } from "./glide.ts";
import { watchHold } from "./watch-hold.ts";

/** By so much the browser rounds what it answers. */
const ROUNDED_PX = 2;

export interface EndFollower {
  /** Goes to the end, wherever the reader is. */
  follow(): void;
  /** Until the reader is back at the end. */
  stopFollowing(): void;
  /** Something was added to the content: it glides in for whoever follows it. */
  showNews(): void;
  stop(): void;
}

/**
 * Keeps the reader's line in its place or, for a reader who is at the very end, the end. The browser
 * does both by itself, whatever changes above: it only has to be told which one. While text is held or
 * selected it stands still, and what comes meanwhile waits below.
 */
export function followEnd(box: HTMLElement, content: HTMLElement): EndFollower {
  const ending = new AbortController();
  const { signal } = ending;
  const glide = prefersReducedMotion() ? undefined : createGlide(content);
  let isFollowing = true;
  let seen = placeIn(box);
  /** What has come since the reader set out for the end, which would run away from the hand. */
  let late: number | undefined;

  const isHeld = watchHold(box, { onHold: settle, onLetGo: showNews }, signal);

  function keepPlace(): void {
    const isAtEnd = isFollowing && !isHeld();
    // What may not be kept in its place leaves that to the end, which stands below it.
    content.style.overflowAnchor = isAtEnd ? "none" : "auto";
    // The browser doesn't yet where the area itself gets lower, or has only now more than it can show.
    if (isAtEnd && placeIn(box).left >= ROUNDED_PX) box.scrollTop = box.scrollHeight;
    seen = placeIn(box);
  }

  function showNews(): void {
    const { top } = seen;
    keepPlace();
    if (isFollowing && !isHeld() && seen.top > top) glide?.slide(seen.top - top, box.clientHeight);
  }

  /** Keeps what glides where it is seen now. */
  function settle(): void {
    box.scrollTop -= Math.round(glide?.stop() ?? 0);
    keepPlace();
  }

  const sizes = new ResizeObserver(() => {
    const { left } = seen;
    keepPlace();
    if (late !== undefined) late += seen.left - left;
  });
  sizes.observe(box);
  sizes.observe(content);

  const onScroll = () => {
    const { top, left } = placeIn(box);
    const isUp = top < seen.top;
    late = isUp ? 0 : (late ?? 0);
    if (left < ROUNDED_PX || (left < seen.left && left <= late)) isFollowing = true;
    else if (isUp) isFollowing = false;
    showNews();
  };
  const onScrollEnd = () => {
    late = undefined;
  };
  /** What a click unfolds is no news: it opens downwards, also at the end. */
  const onClick = ({ target }: MouseEvent) => {
    if (!(target instanceof Element && target.closest("[aria-expanded]"))) return;
    isFollowing = false;
    keepPlace();
    requestAnimationFrame(() => {
      isFollowing ||= placeIn(box).left < ROUNDED_PX;
      keepPlace();
    });
  };
  box.addEventListener("scroll", onScroll, { passive: true, signal });
  box.addEventListener("scrollend", onScrollEnd, { signal });
  box.addEventListener("click", onClick, { signal });
  keepPlace();

  return {
    follow() {
      isFollowing = true;
      showNews();
    },
    stopFollowing() {
      isFollowing = false;
      keepPlace();
    },
    showNews,
    stop() {
      sizes.disconnect();
      ending.abort();
    },
  };
}

const placeIn = ({ scrollTop: top, scrollHeight, clientHeight }: HTMLElement) => ({
  top,
  /** From the reader's last line to the end. */
  left: scrollHeight - clientHeight - top,
});
