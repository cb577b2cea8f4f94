/** A hand that hasn't moved for longer is elsewhere, or the user reads. */
const REST_MS = 3000;

export const LISTS = "ul, ol, tbody, [data-list]";
export const ROWS = "li, tr, section, article, [role=dialog]";
/** They ask about one of the rows, and the focus comes back to the others. */
const OVERLAYS = "[role=dialog], [role=menu]";

/** What is tidied up once the hand rests; null while there is none. */
let untidy: (() => void)[] | null = null;
/** What got the focus without being asked for, until the user goes on. */
let resting: Element | null = null;
/** What has the focus, or lost it because it was switched off, say while its work runs. */
let place: HTMLElement | null = null;

/**
 * A row that goes from the list under the hand keeps its place until the hand rests: that may be on its
 * way to what lies below. The focus passes on to the next row, not to a control, which another Space
 * would press. A control that was off gets the focus back, unless the user has gone on elsewhere. All
 * else moves as on any page.
 */
export function mindWhatGoes(page: Document): void {
  const listAtHand = followHand(page);
  /** What has the focus apart from overlays, and what inherits it. */
  let owner: Element | null = null;
  let heir: HTMLElement | null = null;
  const gone = new WeakSet<Node>();
  const isGone = (row: Node | null): row is ChildNode => row !== null && gone.has(row);
  page.addEventListener("focusin", ({ target }) => {
    place = target as HTMLElement;
    if (target !== resting) resting = null;
    if (!(target instanceof Element) || target.closest(OVERLAYS)) return;
    owner = target;
    heir = null;
  });
  // Before anybody else hears of it: the page may change on the focus' way to its next place.
  const leave = ({ target }: Event) => {
    // A window behind another one keeps its focus.
    if (page.activeElement !== target && !isOff(target)) place = null;
  };
  page.addEventListener("blur", leave, true);
  const goOn = () => {
    if (isOff(place)) place = null;
  };
  page.addEventListener("pointerdown", goOn, true);

  const changes = new MutationObserver((records) => {
    if (place && page.activeElement === page.body && !isOff(place)) {
      place.focus({ preventScroll: true });
    }
    if (owner?.isConnected === false) owner = heir = heirOf(owner, records);
    // From the last one: what followed a row may have gone with it.
    for (const { target: list, removedNodes, nextSibling: next } of records.toReversed()) {
      for (const row of list === listAtHand() ? removedNodes : []) {
        if (row.isConnected || isGone(row)) continue;
        if (!(row instanceof HTMLElement && row.querySelector("button"))) continue;
        leaveOnlyLooks(row);
        list.insertBefore(row, next?.parentNode === list ? next : null);
        gone.add(row);
        untidy?.push(() => row.remove());
      }
    }
    // What comes into its place takes it, as it does itself where the HQ refuses to let it go.
    for (const row of records.flatMap(({ addedNodes }) => [...addedNodes])) {
      while (isGone(row.previousSibling)) row.previousSibling.remove();
      while (isGone(row.nextSibling)) row.nextSibling.remove();
    }
    changes.takeRecords();
    // Last: it has the page laid out, which scrolls where rows lack.
    if (!heir || page.activeElement !== page.body) return;
    if (!heir.hasAttribute("tabindex")) heir.tabIndex = -1;
    resting = heir;
    heir.focus({ preventScroll: true });
  });
  changes.observe(page, { subtree: true, childList: true, attributeFilter: ["disabled"] });
}

/** Who gets the focus when its owner has gone: the row beside it, or what stands around both. */
function heirOf(owner: Element, records: readonly MutationRecord[]): HTMLElement | null {
  const parting = records.find(({ removedNodes }) =>
    [...removedNodes].some((gone) => gone.contains(owner)),
  );
  // Whoever was writing goes on for a moment, and a row has keys of its own.
  if (!parting || owner.matches("input, textarea, canvas")) return null;
  const { target, nextSibling, previousSibling } = parting;
  const row = [nextSibling, previousSibling].find(
    (one) => one instanceof HTMLElement && one.isConnected && !one.inert && one.matches(ROWS),
  );
  return (row as HTMLElement) ?? (target as Element).closest(ROWS) ?? screenTitle();
}

/** Names the screen on show, and takes the focus where nothing else is left for it. */
export const screenTitle = (): HTMLElement | null =>
  document.querySelector<HTMLElement>("main :is(h1, h2)[tabindex]");

/** Neither a hand, a key nor a screen reader finds it, and its own controls have gone from the page. */
function leaveOnlyLooks(row: HTMLElement): void {
  row.inert = true;
  row.ariaHidden = "true";
  // What was on show may only be folded away, and would look closed.
  row.style.opacity = row.querySelector("[aria-current=page]") ? "0" : "0.4";
  row.replaceChildren(...row.cloneNode(true).childNodes);
}

/** Answers in which list the pointer was last. */
function followHand(page: Document): () => Element | null {
  let list: Element | null = null;
  let rest = 0;
  const leave = () => {
    closeGaps();
    untidy = list = null;
  };
  const follow = ({ target }: Event) => {
    list = (target instanceof Element && target.closest(LISTS)) || list;
    untidy ??= [];
    clearTimeout(rest);
    rest = window.setTimeout(leave, REST_MS);
  };
  page.addEventListener("pointermove", follow, { capture: true, passive: true });
  page.addEventListener("pointerdown", follow, { capture: true, passive: true });
  page.addEventListener("keydown", leave, { capture: true });
  return () => list;
}

/** For "Undo": what comes back, maybe elsewhere in its list, would stand there twice. */
export function closeGaps(): void {
  for (const tidy of untidy?.splice(0) ?? []) tidy();
}

/** A ref for a card that gets smaller when it is answered: it stays as high until the hand rests. */
export function keepHeight(card: HTMLElement | null): (() => void) | undefined {
  if (!card) return;
  let height = 0;
  const measuring = new ResizeObserver(() => {
    height = card.offsetHeight;
  });
  // Before it is laid out anew: the chat around it would lose its place even by a moment's smaller card.
  const changes = new MutationObserver(() => {
    if (!untidy) return;
    if (!card.style.minHeight) untidy.push(() => card.style.removeProperty("min-height"));
    // Anew each time: it may have grown since, as when what it asks about had to be read first.
    card.style.minHeight = `${height}px`;
  });
  measuring.observe(card);
  changes.observe(card, { childList: true, subtree: true });
  return () => {
    measuring.disconnect();
    changes.disconnect();
  };
}

/** Whether the focus was left there, and the user hasn't gone there. */
export const isResting = (element: EventTarget | null): boolean => resting === element;

/**
 * Whether nobody would miss the focus where it is: a better place may take it. In some browsers a control
 * that was just switched off keeps it until the page is drawn.
 */
export function isFocusLost(): boolean {
  const { activeElement } = document;
  return [document.body, resting].includes(activeElement) || isOff(activeElement);
}

/** What has the focus, or is about to get it back. */
export const focusOwner = (): Element | null =>
  document.activeElement === document.body ? place : document.activeElement;

/** A control that is off doesn't get the focus back either. */
export function leaveFocus(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  place = null;
}

const isOff = (target: EventTarget | null): boolean =>
  target instanceof Element && target.matches(":disabled");
