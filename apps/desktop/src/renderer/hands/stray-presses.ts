import { ignoreStrayKeys, swallow } from "./stray-keys.ts";
import { hasTakenPlace, UNNOTICED_MS } from "./taken-places.ts";

/** As the browser counts double clicks. */
const RESTING_PIXELS = 4;

const ROWS = "[data-row], li, tr, section, article, [role=dialog]";
/** What comes and goes by itself. */
const COMING = `:is(${ROWS}) :is(button, [role=option])`;

/** What is pressed again and again in one place, each time for the next, and loses nothing. */
const IN_A_ROW = "[data-in-a-row]";

/** The last single click, if it pressed something. */
let first: MouseEvent | null = null;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the
 * place of "Disable". So a press does only what was to be seen when it was decided on: the rest of a
 * double click presses nothing, and neither does a click on what came there just now.
 */
export function ignoreStrayPresses(page: Window): void {
  ignoreStrayKeys(page);
  const hasJustCome = watchPointer(page);
  /** What was to be seen where a finger came down, if that can be pressed. */
  let touched: { readonly control: HTMLElement | null } | undefined;
  /** The press is meant for what was there until just now. */
  let isLate = false;

  const onMouse = (event: MouseEvent) => {
    const { target, detail: clicks, type } = event;
    // A key clicks without the pointer.
    if (clicks === 0) return;
    if (touched && touchableAt(target) !== touched.control) {
      swallow(event);
      if (type === "click") touched.control?.click();
      return;
    }
    if (target instanceof Element && target.closest(IN_A_ROW)) return;
    if (clicks > 1) {
      if (first) swallow(event);
    } else if (type === "click") {
      const control = target instanceof Element ? target.closest("button, [role=menuitem]") : null;
      first = control && event;
      if (isLate) swallow(event);
    }
  };

  // A button that comes up under a finger, as a row's own do, isn't what it meant to press.
  const onPress = (event: PointerEvent) => {
    touched = undefined;
    const coming = event.target instanceof Element ? event.target.closest(COMING) : null;
    isLate = coming !== null && (hasJustCome(event) || hasTakenPlace(coming, event));
    if (event.pointerType !== "touch") return;
    const { target, clientX, clientY } = event;
    const seen = [target, ...page.document.elementsFromPoint(clientX, clientY)].find(isSeen);
    touched = { control: touchableAt(seen) };
    if (seen !== target) event.preventDefault();
  };

  page.addEventListener("pointerdown", onPress, true);
  page.addEventListener("mousedown", onMouse, true);
  page.addEventListener("click", onMouse, true);
}

/** Answers whether what lies under the pointer has come there by itself, and only just now. */
function watchPointer(page: Window): (press: MouseEvent) => boolean {
  /** Where it was last, unless the page was scrolled since: what the user brings there is meant. */
  let place: MouseEvent | null = null;
  let aim: Element | null = null;
  let cameAt = Number.NEGATIVE_INFINITY;
  const onPointer = (event: PointerEvent) => {
    const { target, clientX, clientY, pointerType, timeStamp } = event;
    if (!(target instanceof Element)) return;
    const row = target.closest("li, tr") ?? target.closest(ROWS);
    // A finger comes down anew each time.
    const isAimed =
      place?.clientX !== clientX || place.clientY !== clientY || pointerType === "touch";
    if (isAimed) cameAt = Number.NEGATIVE_INFINITY;
    else if (row !== aim) cameAt = timeStamp;
    aim = row;
    place = event;
  };
  page.addEventListener("pointermove", onPointer, true);
  page.addEventListener("pointerover", onPointer, true);
  page.addEventListener("scroll", () => (place = null), true);
  return ({ timeStamp }) => timeStamp - cameAt < UNNOTICED_MS;
}

/**
 * For what acts on a pointer's event, which doesn't count its clicks. After a movement of the pointer the
 * user has seen what lies there.
 */
export const continuesClick = ({ timeStamp, clientX, clientY }: MouseEvent): boolean =>
  first !== null &&
  timeStamp - first.timeStamp < UNNOTICED_MS &&
  Math.hypot(clientX - first.clientX, clientY - first.clientY) <= RESTING_PIXELS;

const isSeen = (target: EventTarget | null): boolean =>
  target instanceof Element && target.checkVisibility({ opacityProperty: true });

/** A label presses what it names. */
const touchableAt = (target: EventTarget | null | undefined): HTMLElement | null =>
  target instanceof Element
    ? (target.closest("label")?.control ??
      target.closest<HTMLElement>("button, a, [role=menuitem], [role=option]"))
    : null;
