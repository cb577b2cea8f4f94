import { screenTitle } from "./screen-title.ts";

/** A hand that hasn't moved there for longer is elsewhere, or the user reads. */
const REST_MS = 3000;

export const LISTS = "ul, ol, tbody, [data-list]";
const ROWS = "li, tr, section, article";
/** They ask about one of the rows, and the hand and the focus come back to the others. */
const OVERLAYS = "[role=dialog], [role=menu]";

/** What is tidied up once the hand is gone; null while there is none. */
let untidy: (() => void)[] | null = null;
/** What got the focus without being asked for, until the user goes on. */
let resting: Element | null = null;

/**
 * A row that goes from the list under the hand leaves its place free until the hand is gone, and passes
 * the focus on to the next one: not to a control, which another Space would press. All else moves as on
 * any page.
 */
export function mindWhatGoes(page: Document): void {
  const heirIn = followFocus(page);
  const listAtHand = followHand(page);
  const changes = new MutationObserver((records) => {
    const heir = heirIn(records);
    // From the last one: what followed a row may have gone with it.
    for (const { target: list, removedNodes, nextSibling: next } of records.toReversed()) {
      for (const row of list === listAtHand() ? removedNodes : []) {
        if (row.isConnected || !(row instanceof HTMLElement && row.querySelector("button")))
          continue;
        list.insertBefore(row, next?.parentNode === list ? next : null);
        leaveOnlySize(row);
        untidy?.push(() => row.remove());
      }
    }
    changes.takeRecords();
    // Last: it has the page laid out, which scrolls where rows lack.
    if (heir) restIn(heir);
  });
  changes.observe(page, { subtree: true, childList: true });
}

function leaveOnlySize(row: HTMLElement): void {
  const { width, height } = row.getBoundingClientRect();
  for (const name of row.getAttributeNames()) if (name !== "class") row.removeAttribute(name);
  row.style.cssText = `visibility: hidden; flex: none; width: ${width}px; height: ${height}px`;
  row.replaceChildren();
}

/** Answers in which list the pointer was last. */
function followHand(page: Document): () => Element | null {
  let list: Element | null = null;
  let rest = 0;
  const leave = () => {
    const all = untidy ?? [];
    untidy = list = null;
    for (const tidy of all) tidy();
  };
  const follow = ({ target }: Event) => {
    if (!(target instanceof Element)) return;
    const under = target.closest(LISTS);
    if (!under && !target.closest(`article, ${OVERLAYS}`)) return;
    if (under && under !== list) leave();
    list = under ?? list;
    untidy ??= [];
    clearTimeout(rest);
    rest = window.setTimeout(leave, REST_MS);
  };
  page.addEventListener("pointermove", follow, { capture: true, passive: true });
  page.addEventListener("pointerdown", follow, { capture: true, passive: true });
  page.addEventListener("keydown", leave, { capture: true });
  return () => list;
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

/** Answers who inherits the focus once its owner has gone, and nothing else has taken it. */
function followFocus(page: Document): (records: readonly MutationRecord[]) => HTMLElement | null {
  let owner: Element | null = null;
  let heir: HTMLElement | null = null;
  page.addEventListener("focusin", ({ target }) => {
    if (target !== resting) resting = null;
    if (!(target instanceof Element) || target.closest(OVERLAYS)) return;
    owner = target;
    heir = null;
  });
  return (records) => {
    for (const { target, removedNodes, nextSibling, previousSibling } of records) {
      if (owner?.isConnected !== false || ![...removedNodes].some((gone) => gone.contains(owner)))
        continue;
      const rows = [nextSibling, previousSibling].filter((one) => one instanceof HTMLElement);
      const row = rows.find((one) => one.isConnected && one.matches(ROWS));
      const around = (target as Element).closest<HTMLElement>(ROWS) ?? screenTitle();
      // Whoever was writing goes on for a moment, and a row has keys of its own.
      heir = owner.matches("input, textarea, canvas") ? null : (row ?? around);
      owner = heir;
    }
    return page.activeElement === page.body ? heir : null;
  };
}

function restIn(row: HTMLElement): void {
  if (!row.hasAttribute("tabindex")) row.tabIndex = -1;
  resting = row;
  row.focus({ preventScroll: true });
}

/** Whether the focus was left there, and the user hasn't gone there. */
export const isResting = (element: EventTarget | null): boolean =>
  resting === element && document.activeElement === element;

/** Whether nobody would miss the focus where it is: a better place may take it. */
export const isFocusLost = (): boolean =>
  document.activeElement === document.body || isResting(document.activeElement);
