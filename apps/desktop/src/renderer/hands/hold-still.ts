import { overlayOf, ROWS } from "./inherit-focus.ts";
import { leavePlace, UNNOTICED_MS } from "./taken-places.ts";

const LISTS = "ul, ol";

/**
 * A pointer that was moved so lately may be on its way to any row. It is longer than the time in which the
 * browser takes what moves for the work of the last press.
 */
const ON_ITS_WAY_MS = 600;

/** A pointer that rests in a free place has nothing left to press there, and the list closes up. */
const FREE_PLACE_MS = 3000;

/** A page that is still being read may close up: nobody aims at what has only just come. */
const UNSEEN_MS = 100;

interface Place {
  /** Within the area, however far that and its lists are scrolled. */
  readonly top: number;
  readonly left: number;
  /** In the window. */
  readonly box: DOMRect;
  /** When the row came. */
  readonly since: number;
}
type Places = ReadonlyMap<HTMLElement, Place>;

/**
 * A ref for what holds lists and cards that come and go. What goes leaves its place free and what comes is
 * added at the end, until no pointer is near. Otherwise the next card would slide under the finger that
 * comes down, and its mail would go out.
 */
export function holdStill(area: HTMLElement | null): (() => void) | undefined {
  if (!area) return;
  const ending = new AbortController();
  const { signal } = ending;
  /** Where the rows were last seen. */
  let places: Places = new Map();
  let height = 0;
  /** What stands elsewhere than it would by itself. */
  const held = new Set<HTMLElement>();

  const look = () => {
    cancelAnimationFrame(nextLook);
    nextLook = 0;
    places = placesIn(area, places);
    height = area.offsetHeight;
  };
  /** Together with the page's own layout: while that is being built, each look would cost another. */
  const lookSoon = () => {
    nextLook ||= requestAnimationFrame(look);
  };
  let nextLook = requestAnimationFrame(look);
  const letGo = () => {
    if (!area.style.minHeight) return;
    look();
    const before = places;
    release(held);
    area.style.minHeight = "";
    look();
    // A hand may have set out for what was there.
    for (const [row, { box }] of before) {
      const now = places.get(row)?.box;
      if (now?.top !== box.top || now.left !== box.left) leavePlace(area, row, box);
    }
  };
  const hand = watchHand(signal, {
    restsOn(element) {
      // It asks about one of the rows, and the hand comes back to the others.
      if (overlayOf(element, area)) return null;
      const under = element.closest(`${ROWS}, ${LISTS}`);
      if (!under || !area.contains(under)) return ON_ITS_WAY_MS;
      if (under.matches(LISTS)) return FREE_PLACE_MS;
      return under === area ? ON_ITS_WAY_MS : null;
    },
    onNear: look,
    onGone: letGo,
  });

  /** The row of what the user does in this moment. */
  let acting: { readonly row: Element | null } | null = null;
  let typedAt = Number.NEGATIVE_INFINITY;
  const endAct = () => {
    acting = null;
  };
  const act = ({ target, type, timeStamp }: Event) => {
    if (type === "keydown") typedAt = timeStamp;
    // What is typed may be to find something in the list.
    const isInRow = type !== "input" && target instanceof Element;
    acting = { row: isInRow ? target.closest(ROWS) : null };
    // For an event that doesn't reach the window.
    setTimeout(endAct);
    // Some things change without the page's tree, like a field that grows with its text.
    lookSoon();
  };

  const changes = new MutationObserver((records) => {
    // What the user folds, filters or closes may close up. In a row only what is in it does: another row
    // may have been settled just now.
    const row = acting?.row;
    const isArranged =
      acting !== null && records.every(({ target }) => !row || row.contains(target));
    // What a key has done is expected, and a hand that types isn't at the mouse.
    const isTyped = !hand.isNear() && performance.now() - typedAt < ON_ITS_WAY_MS;
    if (isArranged || isTyped || records.some(closesForm)) return look();
    // A page that gets shorter can't stay scrolled to its end.
    area.style.minHeight = `${height}px`;
    hold(area, places, held);
    hand.mayCome();
    lookSoon();
  });
  changes.observe(area, { subtree: true, childList: true, characterData: true });

  const listening = { signal, capture: true, passive: true };
  // A hand that types isn't at the mouse, and may be looking for something in the list.
  document.addEventListener("input", letGo, listening);
  for (const type of ["pointerdown", "mousedown", "click", "keydown", "input"]) {
    document.addEventListener(type, act, listening);
    // By then the page shows what the event has changed. On a busy computer an answer of the HQ would
    // overtake any timer, and pass for the user's own doing.
    addEventListener(type, endAct, { signal });
  }
  return () => {
    ending.abort();
    changes.disconnect();
    cancelAnimationFrame(nextLook);
  };
}

/**
 * The same as a ref for a card by itself, as they stand in a chat: what lies below it stays where it is
 * when the card has been answered and gets smaller. What is new in a chat carries the card away, and the
 * next one to its place, where it can't be pressed at once.
 */
export function holdBelow(card: HTMLElement | null): (() => void) | undefined {
  if (!card) return;
  const ending = new AbortController();
  /** How much room it has taken while there is a hand. */
  let height = 0;
  card.dataset.holdsBelow = "";
  watchHand(ending.signal, {
    restsOn: (element) => (element.closest("[data-holds-below]") ? null : ON_ITS_WAY_MS),
    onNear() {
      height = card.offsetHeight;
    },
    onGone() {
      height = 0;
      card.style.marginBottom = "";
    },
  });
  const changes = new MutationObserver(() => {
    if (!height) return;
    height = Math.max(height, card.offsetHeight);
    card.style.marginBottom = `${height - card.offsetHeight}px`;
  });
  changes.observe(card, { subtree: true, childList: true });

  const chat = card.closest("main") ?? card;
  let box = card.getBoundingClientRect();
  let frame = 0;
  let newsAt = 0;
  let takeBacks: (() => void)[] = [];
  const follow = () => {
    const before = box;
    box = card.getBoundingClientRect();
    if (Math.abs(box.top - before.top) >= 1) takeBacks.push(leavePlace(chat, card, before));
    const isMoving = performance.now() - newsAt < UNNOTICED_MS;
    frame = isMoving ? requestAnimationFrame(follow) : 0;
    if (!isMoving) takeBacks = [];
  };
  const news = new MutationObserver(() => {
    newsAt = performance.now();
    frame ||= requestAnimationFrame(follow);
  });
  news.observe(chat, { subtree: true, childList: true, characterData: true });
  // After scrolling the user has seen what lies where.
  const onScroll = () => {
    box = card.getBoundingClientRect();
    for (const takeBack of takeBacks) takeBack();
    takeBacks = [];
  };
  chat.addEventListener("scroll", onScroll, { signal: ending.signal, capture: true });
  return () => {
    ending.abort();
    changes.disconnect();
    news.disconnect();
    cancelAnimationFrame(frame);
  };
}

interface Hand {
  /** How long it has to rest there to be gone; null for what it may be about to press. */
  restsOn(element: Element): number | null;
  onNear(): void;
  onGone(): void;
}

function watchHand(signal: AbortSignal, { restsOn, onNear, onGone }: Hand) {
  let isNear = false;
  let leaving = 0;
  const leaveIn = (rest: number) => {
    clearTimeout(leaving);
    leaving = window.setTimeout(() => {
      leaving = 0;
      isNear = false;
      onGone();
    }, rest);
  };
  const follow = ({ type, target, pointerType }: PointerEvent) => {
    // A finger is nowhere between two presses.
    const isThere = pointerType !== "touch" && target instanceof Element;
    const rest = isThere ? restsOn(target) : ON_ITS_WAY_MS;
    // Something may also have come or gone under a resting pointer, like the words of a reply.
    if (!isNear && (type !== "pointerover" || rest === null)) {
      isNear = true;
      onNear();
    }
    if (rest === null) clearTimeout(leaving);
    else leaveIn(rest);
  };
  for (const type of ["pointermove", "pointerover", "pointerdown"] as const) {
    document.addEventListener(type, follow, { signal, capture: true, passive: true });
  }
  signal.addEventListener("abort", () => clearTimeout(leaving));
  return {
    isNear: () => isNear,
    /** Something is about to move: a hand may have set out for it already. */
    mayCome() {
      if (!isNear && !leaving) leaveIn(ON_ITS_WAY_MS);
    },
  };
}

function placesIn(area: HTMLElement, before: Places): Places {
  const places = new Map<HTMLElement, Place>();
  const now = performance.now();
  const measure = rulerFor(area);
  for (const row of area.querySelectorAll<HTMLElement>(ROWS)) {
    const place = measure(row);
    if (place.box.height === 0) continue;
    places.set(row, { ...place, since: before.get(row)?.since ?? now });
  }
  return places;
}

function rulerFor(area: HTMLElement) {
  const { top, left } = area.getBoundingClientRect();
  const origins = new Map<Element | null, readonly [x: number, y: number]>();
  /** Where the content of an element begins. */
  const originOf = (element: Element | null): readonly [x: number, y: number] => {
    if (!element || !area.contains(element)) return [left, top];
    const known = origins.get(element);
    if (known) return known;
    const [x, y] = originOf(element.parentElement);
    const origin = [x - element.scrollLeft, y - element.scrollTop] as const;
    origins.set(element, origin);
    return origin;
  };
  return (row: HTMLElement) => {
    const box = row.getBoundingClientRect();
    const [x, y] = originOf(row.parentElement);
    return { top: box.top - y, left: box.left - x, box };
  };
}

/** Puts the rows back to where they were seen, as far as nothing has grown into it. */
function hold(area: HTMLElement, places: Places, held: Set<HTMLElement>): void {
  release(held);
  for (const list of area.querySelectorAll<HTMLElement>(LISTS)) keepOrder(list, places, held);

  const measure = rulerFor(area);
  const fromTop = [...places].sort(([, a], [, b]) => a.top - b.top || a.left - b.left);
  for (const [row, place] of fromTop) {
    if (!row.isConnected || performance.now() - place.since < UNSEEN_MS) continue;
    const { top, left, box } = measure(row);
    if (box.height === 0) continue;
    const [down, right] = [place.top - top, place.left - left];
    if (down < 1 && right < 1) continue;
    const { marginTop, marginLeft } = getComputedStyle(row);
    const table = row.closest("table");
    if (down >= 1 && table) {
      // Its rows take no margin, so each is moved by itself.
      Object.assign(row.style, { position: "relative", top: `${down}px` });
      table.style.marginBottom = `${down}px`;
      held.add(table);
    } else if (down >= 1) row.style.marginTop = `${Number.parseFloat(marginTop) + down}px`;
    else row.style.marginLeft = `${Number.parseFloat(marginLeft) + right}px`;
    held.add(row);
  }
}

function keepOrder(list: HTMLElement, places: Places, held: Set<HTMLElement>): void {
  const rows = [...list.children].filter((row) => row instanceof HTMLElement);
  // Some lists have an order of their own.
  if (rows.some(({ style }) => style.order)) return;
  const placeOf = (row: HTMLElement) =>
    places.get(row) ?? { top: Number.POSITIVE_INFINITY, left: 0 };
  const seen = rows.toSorted((a, b) => {
    const [before, after] = [placeOf(a), placeOf(b)];
    return before.top === after.top ? before.left - after.left : before.top - after.top;
  });
  if (seen.every((row, index) => row === rows[index])) return;
  if (getComputedStyle(list).display === "block") {
    Object.assign(list.style, { display: "flex", flexDirection: "column" });
    held.add(list);
  }
  for (const [index, row] of seen.entries()) {
    row.style.order = String(index);
    held.add(row);
  }
}

const SET_TO_HOLD =
  "margin-top margin-left margin-bottom position top order display flex-direction".split(" ");

function release(held: Set<HTMLElement>): void {
  for (const { style } of held) {
    for (const set of SET_TO_HOLD) style.removeProperty(set);
  }
  held.clear();
}

/**
 * When typed text is saved or discarded, its form is expected to close. A list's filter goes by itself, once
 * few entries are left.
 */
const closesForm = ({ removedNodes }: MutationRecord): boolean =>
  [...removedNodes].some(
    (node) =>
      node instanceof Element &&
      !node.matches(ROWS) &&
      node.querySelector("input:not([type=search]), textarea"),
  );
