/** A pointer that lies still for longer has no hand: that is at the keyboard, or the user reads. */
const REST_MS = 3000;
/** The same for one that has left the lists and cards: it may be on its way to what lies below. */
const REST_ELSEWHERE_MS = 600;

const LISTS = "ul, ol, tbody, [data-list]";

/** What is tidied up once the hand is gone; null while there is none. */
let untidy: (() => void)[] | null = null;

/**
 * What goes from the list under the pointer leaves its place free until the hand is gone: otherwise the
 * next row would slide under the finger that comes down. All else moves as on any page.
 */
export function leavePlacesFree(page: Document): void {
  let list: Element | null = null;
  let rest = 0;
  const sizes = new Map<Node, DOMRect>();

  const measure = () => {
    for (const row of list?.children ?? []) sizes.set(row, row.getBoundingClientRect());
  };
  const changes = new MutationObserver((records) => {
    const free = new Map<Node, HTMLElement>();
    // From the last one: what followed a row may have gone with it.
    for (const { removedNodes, nextSibling } of records.toReversed()) {
      for (const row of removedNodes) {
        const size = sizes.get(row);
        if (!size || !(row instanceof HTMLElement) || row.isConnected) continue;
        if (!row.querySelector("button")) continue;
        const place = page.createElement(row.localName);
        place.className = row.className;
        place.style.cssText = `visibility: hidden; flex: none; width: ${size.width}px; height: ${size.height}px`;
        const next = (nextSibling && free.get(nextSibling)) ?? nextSibling;
        list?.insertBefore(place, next?.parentNode === list ? next : null);
        free.set(row, place);
        untidy?.push(() => place.remove());
      }
    }
    changes.takeRecords();
  });

  const leave = () => {
    changes.disconnect();
    sizes.clear();
    list = null;
    const all = untidy ?? [];
    untidy = null;
    for (const tidy of all) tidy();
  };
  const follow = ({ target, type }: Event) => {
    if (!(target instanceof Element)) return;
    // A dialog or a menu asks about one of the rows, and the hand comes back to the others.
    const isAsked = list && target.closest("[role=dialog], [role=menu]")?.contains(list) === false;
    const under = isAsked ? list : target.closest(LISTS);
    clearTimeout(rest);
    rest = window.setTimeout(
      leave,
      under || target.closest("article") ? REST_MS : REST_ELSEWHERE_MS,
    );
    if (under && under !== list) {
      leave();
      list = under;
      changes.observe(list, { childList: true });
      measure();
    } else if (type === "pointerdown") measure();
    untidy ??= [];
  };
  page.addEventListener("pointermove", follow, { capture: true, passive: true });
  page.addEventListener("pointerdown", follow, { capture: true, passive: true });
  page.addEventListener("keydown", leave, { capture: true });
}

/** A ref for a card that gets smaller when it is answered: it stays as high until the hand is gone. */
export function keepHeight(card: HTMLElement | null): (() => void) | undefined {
  if (!card) return;
  let height = 0;
  const measuring = new ResizeObserver(([size]) => {
    const now = size?.borderBoxSize[0]?.blockSize ?? 0;
    if (untidy && now < height) {
      card.style.minHeight = `${height}px`;
      untidy.push(() => card.style.removeProperty("min-height"));
    } else height = now;
  });
  measuring.observe(card);
  return () => measuring.disconnect();
}
