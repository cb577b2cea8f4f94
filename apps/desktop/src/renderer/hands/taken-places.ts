/** Who presses something later than this after a change has seen it. */
export const UNNOTICED_MS = 500;

interface Shift extends PerformanceEntry {
  readonly sources: readonly {
    readonly node: Node | null;
    readonly previousRect: DOMRectReadOnly;
    readonly currentRect: DOMRectReadOnly;
  }[];
}

/** What the browser has seen move in the last half second, without a scroll. */
let shifts: readonly { readonly at: number; readonly sources: Shift["sources"] }[] = [];
const note = (entries: PerformanceEntryList) => {
  const now = performance.now();
  const fresh = (entries as Shift[]).map(({ sources }) => ({ at: now, sources }));
  shifts = [...shifts, ...fresh].filter(({ at }) => now - at < UNNOTICED_MS);
};
const browser = new PerformanceObserver((list) => note(list.getEntries()));
browser.observe({ type: "layout-shift" });

/**
 * Whether the press was meant for something else, which has moved away by itself since, or for something
 * that has gone: then the whole row of the control has come to another place.
 */
export function hasTakenPlace(control: Element, press: MouseEvent): boolean {
  note(browser.takeRecords());
  let way = 0;
  for (const { sources } of shifts) {
    // Of a list the browser names only the first five rows that have moved.
    const source = sources.findLast(
      ({ node }) =>
        node?.parentElement?.contains(control) &&
        node.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
    if (source) way += source.currentRect.top - source.previousRect.top;
  }
  if (way === 0) return false;
  const aim = document
    .elementFromPoint(press.clientX, press.clientY + way)
    ?.closest("button, [role=option]");
  const row = control.closest("li, tr, article, section") ?? control;
  return aim ? aim !== control : Math.abs(way) >= row.clientHeight;
}
