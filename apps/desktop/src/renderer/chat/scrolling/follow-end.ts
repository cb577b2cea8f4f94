import { prefersReducedMotion } from "../../lib/reduced-motion.ts";
import { createGlide } from "./glide.ts";
import { watchHold } from "./watch-hold.ts";

/** By so much the browser rounds what it answers. */
const ROUNDED_PX = 2;
/** So long a hand is on its way to the end that it sees. */
const AIMING_MS = 300;

export interface EndFollower {
  /** From now on, wherever the reader is; or no more, until the reader is back at the end. */
  follow(isWanted: boolean): void;
  /** Something was added to the content: it glides in for whoever follows it. */
  showNews(): void;
  stop(): void;
}

/**
 * Keeps the reader's line in its place or, for a reader who is at the very end, the end. The browser
 * can do both, whatever changes above: `FOLLOWED_CLASS` tells it which. While text is held or selected
 * it stands still, and what comes meanwhile waits below.
 */
export function followEnd(box: HTMLElement, content: HTMLElement): EndFollower {
  const ending = new AbortController();
  const { signal } = ending;
  const glide = prefersReducedMotion() ? undefined : createGlide(content);
  let isFollowing = true;
  let seen = placeIn(box);
  /** Nobody has seen it yet, so nothing can glide. */
  let isNew = true;
  /** What has just come below. A hand that goes to the end reaches only where that was. */
  let late = 0;

  const isHeld = watchHold(box, () => (isHeld() ? settle() : showNews()), signal);
  const keepsEnd = () => isFollowing && !isHeld();

  function keepPlace(): void {
    box.toggleAttribute("data-keeps-end", keepsEnd());
    // The browser keeps it, but not where the area gets lower, or has only now more than it can show.
    if (keepsEnd() && placeIn(box).left >= ROUNDED_PX) box.scrollTop = box.scrollHeight;
    const now = placeIn(box);
    // Who has just scrolled up has more below too, which is no news.
    const added = now.top < seen.top ? 0 : Math.max(0, now.left - seen.left);
    late += added;
    if (added > 0) setTimeout(() => (late -= added), AIMING_MS);
    seen = now;
  }

  function showNews(): void {
    const { top } = seen;
    keepPlace();
    if (!isNew && keepsEnd() && seen.top > top) glide?.slide(seen.top - top, box.clientHeight);
  }

  /** What glides stays where it is seen now. */
  function settle(): void {
    box.scrollTop -= glide?.stop() ?? 0;
    keepPlace();
  }

  function follow(isWanted: boolean): void {
    isFollowing = isWanted;
    if (isWanted) showNews();
    else settle();
  }

  const onScroll = () => {
    const now = placeIn(box);
    const isBackAtEnd = now.left < seen.left && now.left <= late;
    // Content that gets shorter takes its end along, before the area may get lower too.
    const wasAtEnd = box.scrollHeight - seen.height - now.top < ROUNDED_PX;
    const isUp = now.top < seen.top && !wasAtEnd;
    isFollowing = isBackAtEnd || now.left < ROUNDED_PX || (isFollowing && !isUp);
    seen = now;
    showNews();
    // To settle now would end the hand's scroll.
    glide?.hold(!isFollowing);
  };
  const onScrollEnd = () => {
    if (!isFollowing) settle();
  };
  /** What a click unfolds is no news: it opens downwards, also at the end. */
  const onClick = ({ target }: MouseEvent) => {
    if (!isFollowing || !(target as Element).closest("[aria-expanded]")) return;
    follow(false);
    const { scrollHeight } = box;
    requestAnimationFrame(() => {
      if (box.scrollHeight <= scrollHeight) follow(true);
    });
  };
  /** The keys that scroll draw no ring around the whole text where a click gave it the focus. */
  const onFocus = () => {
    box.style.outline = box.matches(":focus-visible") ? "" : "none";
  };
  box.addEventListener("focus", onFocus, { signal });
  box.addEventListener("scroll", onScroll, { passive: true, signal });
  box.addEventListener("scrollend", onScrollEnd, { signal });
  box.addEventListener("click", onClick, { signal });
  const sizes = new ResizeObserver(() => {
    isNew = false;
    // What was open below may have been closed.
    isFollowing ||= placeIn(box).left < ROUNDED_PX;
    keepPlace();
  });
  sizes.observe(box);
  sizes.observe(content);
  keepPlace();

  return {
    follow,
    showNews,
    stop() {
      sizes.disconnect();
      ending.abort();
    },
  };
}

const placeIn = ({ scrollTop: top, scrollHeight, clientHeight: height }: HTMLElement) => ({
  top,
  height,
  /** From the reader's last line to the end. */
  left: scrollHeight - height - top,
});
