import { LEADING, restIn } from "./keep-focus.ts";

/** Whoever is about to press something can't stop any more when another thing takes its place. */
const UNNOTICED_MS = 500;
const DOUBLE_CLICK_PIXELS = 4;

const CARDS = "li, section, article, [role=dialog]";
/** What comes and goes by itself. A row to choose from knows by itself which one was meant. */
const COMING = `:is(${CARDS}) button:not([role=option])`;
const FIELDS = "input:not([type=checkbox], [type=radio]), textarea, canvas";
/** What may have got the keyboard from the mouse: it does nothing at once, or answers a question. */
const ASKED = `${LEADING}, [role=tab], [role=radio], :is([role=dialog], fieldset) *`;

/** The last single click, if it pressed something. */
let first: { readonly control: Element; readonly event: MouseEvent } | null = null;

/** Where the pointer was last, unless the page was scrolled since. */
let pointer: PointerEvent | null = null;
/** When that which lies under the pointer came there by itself. */
let slidAt = Number.NEGATIVE_INFINITY;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the
 * place of "Disable". So a press does only what was to be seen when it was decided on: the rest of a
 * double click, a second Enter and the repeats of a held one press nothing, and neither does a click on
 * what came there just now.
 */
export function ignoreStrayPresses(page: Window): void {
  ignoreStrayKeys(page);
  const hasMoved = watchRows();
  /** What was to be seen where a finger came down, if that can be pressed. */
  let touched: { readonly control: HTMLElement | null } | undefined;
  /** What the pointer was moved to. */
  let aim: { readonly name: string; readonly row: Element | null } | null = null;

  const onMouse = (event: MouseEvent) => {
    const { target, detail: clicks, type } = event;
    // A key clicks without the pointer.
    if (clicks === 0) return;
    if (touched && touchableAt(target) !== touched.control) {
      swallow(event);
      if (type === "click") touched.control?.click();
      return;
    }
    const control = target instanceof Element ? target.closest("button, [role=menuitem]") : null;
    if (type === "click" && control?.matches(COMING)) {
      if (isSlidUnder(event) || hasMoved(control, event as PointerEvent)) swallow(event);
    }
    if (clicks === 1 && type === "click") first = control && { control, event };
    else if (clicks > 1 && first) swallow(event);
  };

  // A button that comes up under a finger, as a row's own do, isn't what it meant to press.
  const onPress = (event: PointerEvent) => {
    touched = undefined;
    if (event.pointerType !== "touch") return;
    const { target, clientX, clientY } = event;
    const seen = [target, ...page.document.elementsFromPoint(clientX, clientY)].find(isSeen);
    touched = { control: touchableAt(seen) };
    if (seen !== target) event.preventDefault();
  };

  const onPointer = (event: PointerEvent) => {
    if (event.type === "pointerover") {
      const isSamePlace = pointer?.clientX === event.clientX && pointer.clientY === event.clientY;
      // A finger comes down anew each time.
      const isResting = isSamePlace && event.pointerType !== "touch";
      const under = touchableAt(event.target);
      if (!isResting) {
        aim = under && { name: nameOf(under), row: under.closest("li") ?? under.closest(CARDS) };
      }
      // What was drawn anew after a failure is still the same.
      const isAim = aim?.row?.contains(under) && under && aim.name === nameOf(under);
      if (!isResting || isAim) slidAt = Number.NEGATIVE_INFINITY;
      else if (!isInSameRow(event)) slidAt = event.timeStamp;
    }
    pointer = event;
  };
  // Whoever scrolls something under the pointer means it. It may have come just before the event.
  const onScroll = () => {
    pointer = null;
    slidAt = Number.NEGATIVE_INFINITY;
  };

  page.addEventListener("pointerdown", onPress, true);
  page.addEventListener("pointermove", onPointer, true);
  page.addEventListener("pointerover", onPointer, true);
  page.addEventListener("scroll", onScroll, true);
  page.addEventListener("mousedown", onMouse, true);
  page.addEventListener("click", onMouse, true);
}

function ignoreStrayKeys(page: Window): void {
  let beganIn: EventTarget | null = null;
  /** The last press of Enter or Space, unless the user has gone on with another key since. */
  let last: { readonly pressed: string; readonly target: EventTarget | null; at: number } | null;
  last = null;
  /** The user has pressed something with the mouse, and no key since. */
  let isAtMouse = false;
  const forget = () => {
    last = null;
  };

  const onKey = (event: KeyboardEvent) => {
    const { key, target, repeat, timeStamp } = event;
    if (["Shift", "Control", "Alt", "Meta"].includes(key)) return;
    const isPress = key === "Enter" || (key === " " && !isField(target));
    const wasAtMouse = isAtMouse;
    isAtMouse = false;
    if (!isPress || !(target instanceof HTMLElement)) return forget();

    if (repeat) {
      if (target !== beganIn || !isWrittenIn(target)) swallow(event);
      return;
    }
    beganIn = target;
    const pressed = nameOf(target);
    const isSecond = last !== null && timeStamp - last.at < UNNOTICED_MS;
    if (last && isSecond && (last.target !== target || last.pressed !== pressed)) {
      last.at = timeStamp;
      swallow(event);
    } else if (wasAtMouse && target.matches("button") && !target.matches(ASKED)) {
      // Whoever works with the mouse scrolls with these keys, and doesn't see what has the focus.
      event.stopImmediatePropagation();
      restIn(target.closest<HTMLElement>(`${CARDS}, main`) ?? target);
    } else last = { pressed, target, at: timeStamp };
  };

  page.addEventListener("keydown", onKey, true);
  page.addEventListener("input", forget, true);
  page.addEventListener("pointerdown", forget, true);
  page.addEventListener(
    "click",
    ({ detail: clicks }) => {
      if (clicks > 0) isAtMouse = true;
    },
    true,
  );
}

/**
 * Tells whether a list's row has come only just to where it is pressed. The pointer holds the lists
 * still that it is near to (`holdStill`); a finger can't.
 */
function watchRows(): (control: Element, press: PointerEvent) => boolean {
  /** By list, how far its rows have moved. */
  const moves = new WeakMap<Element, Move>();
  if (PerformanceObserver.supportedEntryTypes.includes("layout-shift")) {
    new PerformanceObserver((entries) => {
      for (const { startTime: at, hadRecentInput, sources } of entries.getEntries() as Shift[]) {
        for (const { node, previousRect: from, currentRect: to } of sources) {
          const list = node instanceof HTMLLIElement && node.parentElement;
          if (list) moves.set(list, { at, hadRecentInput, x: to.x - from.x, y: to.y - from.y });
        }
      }
    }).observe({ type: "layout-shift" });
  }
  return (control, { timeStamp, clientX, clientY, pointerType }) => {
    const list = control.closest("li")?.parentElement;
    const move = list && moves.get(list);
    if (!move || timeStamp - move.at > UNNOTICED_MS) return false;
    // Near the mouse only what it has asked for itself can have moved a row.
    if (move.hadRecentInput && pointerType !== "touch") return false;
    const [x, y] = [clientX + move.x, clientY + move.y];
    const aim = [...list.querySelectorAll("button")].find((button) => isAt(button, x, y));
    // Above the list stood what has gone.
    return aim ? aim !== control : y < list.getBoundingClientRect().top;
  };
}

function isAt(element: Element, x: number, y: number): boolean {
  const { left, right, top, bottom } = element.getBoundingClientRect();
  return x >= left && x <= right && y >= top && y <= bottom;
}

interface Move {
  readonly at: number;
  readonly hadRecentInput: boolean;
  readonly x: number;
  readonly y: number;
}

/** The browser's own record of what has moved, which the compiler doesn't know. */
interface Shift extends PerformanceEntry {
  readonly hadRecentInput: boolean;
  readonly sources: readonly {
    readonly node: Node | null;
    readonly previousRect: DOMRectReadOnly;
    readonly currentRect: DOMRectReadOnly;
  }[];
}

/** For what acts on a pointer's event, which doesn't count its clicks. */
export const continuesClick = ({ timeStamp, clientX, clientY }: PointerEvent): boolean =>
  first !== null &&
  timeStamp - first.event.timeStamp < UNNOTICED_MS &&
  Math.hypot(clientX - first.event.clientX, clientY - first.event.clientY) <= DOUBLE_CLICK_PIXELS;

/** Whether what is clicked slid under the resting pointer too late for the user to mean it. */
export const isSlidUnder = (click: Pick<MouseEvent, "detail" | "timeStamp">): boolean =>
  click.detail > 0 && click.timeStamp - slidAt < UNNOTICED_MS;

/** The same button may stand for another thing by now, as a switch does once it is on. */
function nameOf(control: HTMLElement): string {
  if (!control.matches("button")) return "";
  const { ariaLabel, textContent, ariaChecked } = control;
  return `${ariaLabel ?? textContent} ${ariaChecked}`;
}

const isField = (target: EventTarget | null): boolean =>
  target instanceof Element && target.matches(FIELDS);

const isSeen = (target: EventTarget | null): boolean =>
  target instanceof Element && target.checkVisibility({ opacityProperty: true });

/** Also an agent's browser, which is drawn on a canvas. */
const isWrittenIn = (target: EventTarget | null): boolean =>
  target instanceof HTMLTextAreaElement || target instanceof HTMLCanvasElement;

/** A row shows its own buttons once the pointer is over it: they didn't come with another row. */
const isInSameRow = ({ target, relatedTarget: before }: PointerEvent): boolean =>
  target instanceof Element &&
  before instanceof Element &&
  target.closest("[data-row]")?.contains(before) === true;

/** A label presses what it names. */
const touchableAt = (target: EventTarget | null | undefined): HTMLElement | null =>
  target instanceof Element
    ? (target.closest("label")?.control ??
      target.closest<HTMLElement>("button, a, [role=menuitem], [role=option]"))
    : null;

function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
