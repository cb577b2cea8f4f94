import { ignoreStrayKeys, nameOf, swallow } from "./stray-keys.ts";
import { isTakenPlace, leavePlace, lookAnew, UNNOTICED_MS } from "./taken-places.ts";

/** As the browser counts double clicks. */
const RESTING_PIXELS = 4;

const ROWS = "[data-row], li, tr, section, article, [role=dialog]";
/** What comes and goes by itself. */
const COMING = `:is(${ROWS}) :is(button, [role=option])`;

/** The last single click, if it pressed something. */
let first: MouseEvent | null = null;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the
 * place of "Disable". So a press does only what was to be seen when it was decided on: the rest of a
 * double click presses nothing, and neither does a click on what came there just now.
 */
export function ignoreStrayPresses(page: Window): void {
  ignoreStrayKeys(page);
  watchPointer(page);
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
    if (clicks > 1) {
      if (first) swallow(event);
    } else if (type === "click") {
      const control = target instanceof Element ? target.closest("button, [role=menuitem]") : null;
      first = control && event;
      if (isLate && target instanceof Element && target.closest(COMING)) swallow(event);
    }
  };

  // A button that comes up under a finger, as a row's own do, isn't what it meant to press.
  const onPress = (event: PointerEvent) => {
    touched = undefined;
    isLate = isTakenPlace(event);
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

/** What comes to lie under a resting pointer has taken the place of what that was moved to. */
function watchPointer(page: Window): void {
  /** Where it was last, unless the page was scrolled since. */
  let place: PointerEvent | null = null;
  let aim: { readonly row: Element | null; readonly name: string } | undefined;
  let takeBack = () => {};

  const onPointer = (event: PointerEvent) => {
    const { type, target, clientX, clientY, pointerType } = event;
    if (type === "pointerover" && target instanceof Element) {
      // A finger comes down anew each time.
      const isMoved =
        place?.clientX !== clientX || place.clientY !== clientY || pointerType === "touch";
      const name = nameOf(touchableAt(target));
      // A question is drawn anew within its row once its answer was refused.
      const row = target.closest("[data-row], li") ?? target.closest(ROWS);
      if (isMoved) aim = { row, name };
      // A row shows its own buttons once the pointer is over it.
      const isAim =
        aim?.row?.contains(target) && (aim.name === name || aim.row.matches("[data-row]"));
      takeBack();
      if (!isMoved && !isAim) takeBack = leavePlace(page.document.body, null, around(event));
    }
    place = event;
  };
  // What the user has scrolled under the pointer is meant. It may have come just before the event.
  const onScroll = () => {
    place = null;
    takeBack();
    lookAnew();
  };
  page.addEventListener("pointermove", onPointer, true);
  page.addEventListener("pointerover", onPointer, true);
  page.addEventListener("scroll", onScroll, true);
}

const around = ({ clientX, clientY }: MouseEvent): DOMRect =>
  new DOMRect(
    clientX - RESTING_PIXELS,
    clientY - RESTING_PIXELS,
    2 * RESTING_PIXELS,
    2 * RESTING_PIXELS,
  );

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
