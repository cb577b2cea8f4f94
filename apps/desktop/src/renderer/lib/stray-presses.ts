const DOUBLE_CLICK = { ms: 500, pixels: 4 };

/** The last single click, if it pressed something. */
let first: { readonly control: Element; readonly event: MouseEvent } | null = null;

/** Whoever is about to press something can't stop any more when another thing takes its place. */
export const UNNOTICED_MS = 500;

/** Where the pointer was last, unless the page was scrolled since. */
let pointer: PointerEvent | null = null;
/** When that which lies under the pointer came there by itself. */
let slidAt = Number.NEGATIVE_INFINITY;
/** What can be pressed there, and what could be before it came. */
let under: HTMLElement | null = null;
let underBefore: HTMLElement | null = null;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the
 * place of "Disable". The rest of a double click and the repeats of a held Enter must not press that,
 * nor may the second click fold up again what the first has unfolded.
 * Nor must a finger press a button that comes up under it, as a row's own do: it means what it saw.
 */
export function ignoreStrayPresses(page: Window): void {
  let enterBeganIn: EventTarget | null = null;
  /** What was to be seen where a finger came down, if that can be pressed. */
  let touched: { readonly control: HTMLElement | null } | undefined;

  const onKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter") return;
    const { target, repeat } = event;
    if (!repeat) enterBeganIn = target;
    else if (target !== enterBeganIn || !isWrittenIn(target)) swallow(event);
  };

  const onMouse = (event: MouseEvent) => {
    const { target, detail: clicks, type } = event;
    if (touched && clicks > 0 && touchableAt(target) !== touched.control) {
      swallow(event);
      if (type === "click") touched.control?.click();
      return;
    }
    const control = target instanceof Element ? target.closest("button, [role=menuitem]") : null;
    if (clicks === 1 && type === "click") first = control && { control, event };
    else if (clicks > 1 && first) {
      if (first.control !== control || control.hasAttribute("aria-expanded")) swallow(event);
    }
  };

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
      if (!isResting) slidAt = Number.NEGATIVE_INFINITY;
      else if (!isInSameRow(event)) {
        if (event.timeStamp - slidAt > UNNOTICED_MS) underBefore = under;
        slidAt = event.timeStamp;
      }
      under = touchableAt(event.target);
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
  page.addEventListener("keydown", onKey, true);
  page.addEventListener("mousedown", onMouse, true);
  page.addEventListener("click", onMouse, true);
}

/** For what acts on a pointer's event, which doesn't count its clicks. */
export const continuesClick = ({ timeStamp, clientX, clientY }: PointerEvent): boolean =>
  first !== null &&
  timeStamp - first.event.timeStamp < DOUBLE_CLICK.ms &&
  Math.hypot(clientX - first.event.clientX, clientY - first.event.clientY) <= DOUBLE_CLICK.pixels;

/** Whether what is clicked slid under the resting pointer too late for the user to mean it. */
export const isSlidUnder = (click: Pick<MouseEvent, "detail" | "timeStamp">): boolean =>
  // A key clicks without the pointer.
  click.detail > 0 && click.timeStamp - slidAt < UNNOTICED_MS;

/** Where only the rows of a list have moved, a click still presses what it was aimed at. */
export function pressMovedAway({ currentTarget }: Pick<MouseEvent, "currentTarget">): void {
  const list = currentTarget instanceof Element ? currentTarget.closest("ul") : null;
  if (list?.contains(underBefore)) underBefore?.click();
}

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
