/** Who presses something later than this after a change has seen it. */
export const UNNOTICED_MS = 500;

interface Shift extends PerformanceEntry {
  /** It follows from what the user has just pressed or typed. */
  readonly hadRecentInput: boolean;
  readonly sources: readonly {
    readonly node: Node | null;
    readonly previousRect: DOMRectReadOnly;
    readonly currentRect: DOMRectReadOnly;
  }[];
}

/** What the browser has seen move lately, without a scroll. */
const shifts: Shift[] = [];
const note = (entries: PerformanceEntryList) => {
  shifts.push(...(entries as Shift[]));
  shifts.splice(0, shifts.length - 50);
};
const browser = new PerformanceObserver((list) => note(list.getEntries()));
browser.observe({ type: "layout-shift" });

/** Whether something else was to be seen there half a second ago, since the control has slid there. */
export function hasTakenPlace(control: Element, { clientY, timeStamp }: MouseEvent): boolean {
  note(browser.takeRecords());
  let way = 0;
  for (const { hadRecentInput, startTime, sources } of shifts) {
    if (hadRecentInput || timeStamp - startTime > UNNOTICED_MS) continue;
    // Of a list the browser names only the first five rows that have moved.
    const moved = sources.findLast(
      ({ node }) =>
        node?.parentElement?.contains(control) &&
        node.compareDocumentPosition(control) & Node.DOCUMENT_POSITION_FOLLOWING,
    );
    if (moved) way += moved.currentRect.top - moved.previousRect.top;
  }
  const { top, bottom } = control.getBoundingClientRect();
  return way !== 0 && (clientY + way < top || clientY + way > bottom);
}
