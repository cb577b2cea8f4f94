import { LISTS, ROWS } from "./what-goes.ts";

/** Who presses something later than this after a change has seen it. */
export const UNNOTICED_MS = 500;

/** Answers whether something else was to be seen in a control's place just now, without the user's doing. */
export function watchWhatComes(page: Window): (control: Element, now: number) => boolean {
  const hasSlid = watchSlides();
  const hasComeUnderPointer = watchPointer(page);
  return (control, now) =>
    // What stands in no row comes and goes with the user's own work.
    control.closest(ROWS) !== null && (hasSlid(control, now) || hasComeUnderPointer(now));
}

/** A text whose end stays in sight as it grows. */
const SCROLLS_ITSELF = "[data-keeps-end]";

/** Another row has come to lie under the resting pointer, to which it may then show its buttons. */
function watchPointer(page: Window): (now: number) => boolean {
  /** None once the user has scrolled: what comes under the pointer then is meant. */
  let last: MouseEvent | null = null;
  let row: Element | null = null;
  let cameAt = Number.NEGATIVE_INFINITY;
  const onMove = (event: MouseEvent) => {
    const under = event.target instanceof Element ? event.target.closest(ROWS) : null;
    const rests = last?.clientX === event.clientX && last.clientY === event.clientY;
    last = event;
    if (!under || (rests && under.contains(row))) return;
    cameAt = rests ? event.timeStamp : Number.NEGATIVE_INFINITY;
    row = under;
  };
  page.addEventListener("mouseover", onMove, true);
  page.addEventListener("mousemove", onMove, true);
  const onScroll = ({ target }: Event) => {
    if (!(target instanceof Element && target.matches(SCROLLS_ITSELF))) last = null;
  };
  page.addEventListener("scroll", onScroll, true);
  return (now) => now - cameAt < UNNOTICED_MS;
}

/** The control has moved by more than half its height, as the browser tells. */
function watchSlides(): (control: Element, now: number) => boolean {
  let slides: Slide[] = [];
  const note = (news: PerformanceEntryList) => {
    slides = [...slides, ...(news as Slide[])].slice(-50);
  };
  const browser = new PerformanceObserver((list) => note(list.getEntries()));
  browser.observe({ type: "layout-shift" });
  return (control, now) => {
    note(browser.takeRecords());
    const way = slides
      .filter(({ hadRecentInput, startTime }) => !hadRecentInput && now - startTime <= UNNOTICED_MS)
      .reduce((way, { sources }) => way + wayOf(control, sources), 0);
    return Math.abs(way) > control.clientHeight / 2;
  };
}

interface Slide extends PerformanceEntry {
  /** It follows from what the user has just pressed or typed. */
  readonly hadRecentInput: boolean;
  readonly sources: readonly Moved[];
}

/** The browser measures only the part of it that is in sight. */
interface Moved {
  readonly node: Node | null;
  readonly previousRect: DOMRectReadOnly;
  readonly currentRect: DOMRectReadOnly;
}

function wayOf(control: Element, sources: readonly Moved[]): number {
  const rows = sources.filter(({ node }) => node && movesWith(node, control));
  const wasInSight = ({ previousRect, currentRect }: Moved) =>
    previousRect.height > 0 && currentRect.height > 0;
  const row = rows.findLast(wasInSight) ?? rows.at(-1);
  if (!row) return 0;
  // An edge that was out of sight seems to have moved less than the other one.
  const top = row.currentRect.top - row.previousRect.top;
  const bottom = row.currentRect.bottom - row.previousRect.bottom;
  return Math.abs(top) > Math.abs(bottom) ? top : bottom;
}

/** Of a list the browser names only the first five rows that have moved: those below moved with them. */
function movesWith(node: Node, control: Element): boolean {
  const whole = node.parentElement?.matches(LISTS) ? node.parentElement : node;
  const isAbove = node.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_PRECEDING;
  return whole.contains(control) && !isAbove;
}
