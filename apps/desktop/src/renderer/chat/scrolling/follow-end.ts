import { prefersReducedMotion } from "../../lib/reduced-motion.ts";
import { createGlide } from "./glide.ts";
import { watchHold } from "./watch-hold.ts";

/** So long after it opens, a content may still get its older parts, which don't glide. */
const OPENING_MS = 1000;
/** So long it takes, also on a busy computer, until something new is laid out. */
const LAYOUT_MS = 500;
/** By so much the browser rounds what it answers. */
const ROUNDED_PX = 2;

export interface EndFollower {
  /** Goes to the end, wherever the reader is. */
  follow(): void;
  /** Until the reader scrolls. */
  stopFollowing(): void;
  /** Something was added to the content, and is laid out next. */
  noteNews(): void;
  stop(): void;
}

/**
 * Keeps the end of a content in sight, and lets what is added there glide in, until the reader moves
 * up, and again once the reader is back at the end. While text is held or selected it stands still, and
 * what comes meanwhile waits below.
 */
export function followEnd(box: HTMLElement, content: HTMLElement): EndFollower {
  const ending = new AbortController();
  const { signal } = ending;
  const glide = prefersReducedMotion() ? undefined : createGlide(content);
  const openUntil = performance.now() + OPENING_MS;
  let newsAt = 0;
  let before = sizesOf(box);
  /** From the content's beginning to the reader's first line. */
  let line = before.way + box.scrollTop;
  /** What begins there, and how far below the content's beginning. */
  let row = content as Element;
  let place = 0;
  let isFollowing = isAtEnd(box);
  /** While a hand's scroll glides, the browser alone may change its way: anybody else would end it. */
  let isGoing = false;
  /** Where the end was when the reader set out for it: a growing text would run away from the hand. */
  let goal: number | undefined;

  const isHeld = watchHold(box, { onHold: settle, onLetGo: catchUp }, signal);

  /** Keeps what glides where it is seen now. */
  function settle(): void {
    const rest = Math.round(glide?.stop() ?? 0);
    if (rest === 0) return;
    box.scrollTop -= rest;
    line -= rest;
  }

  /** What has come since the reader saw the end glides in. */
  function catchUp(): void {
    if (!isFollowing || isHeld()) return;
    const { way, height } = sizesOf(box);
    const added = way - line;
    // Where it is there already, this would end the hand's next scroll before its first step.
    if (box.scrollTop !== 0) box.scrollTop = 0;
    line = way;
    if (added > 0) glide?.slide(added, height);
  }

  const placeOf = (part: Element) => topOf(part) - topOf(content);

  function noteRow(): void {
    row = firstInSight(content, topOf(box));
    place = placeOf(row);
  }

  /** The browser mostly does. It loses the line where that, or all around it, is laid out in another way. */
  function keepRow(way: number): void {
    if (isGoing) return;
    const top = line + placeOf(row) - place - way;
    if (row.isConnected && Math.abs(box.scrollTop - top) > ROUNDED_PX) box.scrollTop = top;
  }

  const sizes = new ResizeObserver(() => {
    const { width, height, way } = sizesOf(box);
    const now = performance.now();
    const isNews = now - newsAt < LAYOUT_MS && way > before.way;
    if (!isFollowing || isHeld()) keepRow(way);
    else if (isNews && width === before.width && now > openUntil) catchUp();
    line = way + box.scrollTop;
    before = { width, height, way };
    noteRow();
  });
  sizes.observe(box);
  sizes.observe(content);

  const onScroll = () => {
    const { way } = sizesOf(box);
    const now = way + box.scrollTop;
    // What has come since the last layout counts as no way of the hand, neither above nor below.
    if (now < line - ROUNDED_PX) goal = undefined;
    else if (before.way + box.scrollTop > line) goal ??= before.way;
    if (isAtEnd(box) || (goal !== undefined && now >= goal)) isFollowing = true;
    else if (!isHeld() || now < line - ROUNDED_PX) isFollowing = false;
    isGoing ||= Math.abs(now - line) > ROUNDED_PX;
    line = now;
    noteRow();
    // While the content moves, the browser doesn't keep the reader's line in its place.
    if (!isFollowing) settle();
  };
  const onScrollEnd = () => {
    goal = undefined;
    isGoing = false;
    if (!isAtEnd(box)) catchUp();
  };
  /** At the very end, text that comes ends a key's scroll before its first step. */
  const onKeyDown = ({ key, target }: KeyboardEvent) => {
    const isUp = key === "ArrowUp" || key === "PageUp";
    if (isUp && target === box && isAtEnd(box)) box.scrollTop = -1;
  };
  /** What a click unfolds is no news: it opens downwards, also at the end. */
  const onClick = ({ target }: MouseEvent) => {
    const button = target instanceof Element && target.closest("[aria-expanded]");
    if (!isFollowing || !button) return;
    const { top } = button.getBoundingClientRect();
    isFollowing = false;
    requestAnimationFrame(() => {
      if (button.isConnected) box.scrollTop += button.getBoundingClientRect().top - top;
      isFollowing ||= isAtEnd(box);
    });
  };
  box.addEventListener("scroll", onScroll, { passive: true, signal });
  box.addEventListener("scrollend", onScrollEnd, { signal });
  box.addEventListener("keydown", onKeyDown, { signal });
  box.addEventListener("click", onClick, { signal });

  return {
    follow() {
      isFollowing = true;
      catchUp();
    },
    stopFollowing() {
      isFollowing = false;
    },
    noteNews() {
      newsAt = performance.now();
    },
    stop() {
      sizes.disconnect();
      ending.abort();
    },
  };
}

const topOf = (element: Element): number => element.getBoundingClientRect().top;

/** The first block below this edge, or across it, that holds no other: rows may come into those that do. */
function firstInSight(content: Element, edge: number): Element {
  for (const part of content.children) {
    const { bottom, height } = part.getBoundingClientRect();
    if (height === 0 || bottom <= edge) continue;
    const { display, overflowAnchor } = getComputedStyle(part);
    if (display === "inline") return content;
    if (overflowAnchor !== "none") return firstInSight(part, edge);
  }
  return content;
}

/** Some zooms leave a part of a pixel. */
const isAtEnd = ({ scrollTop }: HTMLElement): boolean => scrollTop > -1;

const sizesOf = ({ clientWidth: width, clientHeight: height, scrollHeight }: HTMLElement) => ({
  width,
  height,
  /** From the content's beginning to its end. */
  way: scrollHeight - height,
});
