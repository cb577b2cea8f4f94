const DOUBLE_CLICK = { ms: 500, pixels: 4 };

/** The last single click, if it pressed something. */
let first: { readonly control: Element; readonly event: MouseEvent } | null = null;

/**
 * What is pressed often makes room for something else: the next row's "Remove", or "Enable" in the
 * place of "Disable". The rest of a double click and the repeats of a held Enter must not press that.
 */
export function ignoreStrayPresses(page: Window): void {
  let enterBeganIn: EventTarget | null = null;

  const onKey = (event: KeyboardEvent) => {
    if (event.key !== "Enter") return;
    const { target, repeat } = event;
    if (!repeat) enterBeganIn = target;
    else if (target !== enterBeganIn || !(target instanceof HTMLTextAreaElement)) swallow(event);
  };

  const onMouse = (event: MouseEvent) => {
    const { target, detail: clicks, type } = event;
    const control = target instanceof Element ? target.closest("button, [role=menuitem]") : null;
    if (clicks === 1 && type === "click") first = control && { control, event };
    else if (clicks > 1 && first && first.control !== control) swallow(event);
  };

  page.addEventListener("keydown", onKey, true);
  page.addEventListener("mousedown", onMouse, true);
  page.addEventListener("click", onMouse, true);
}

/** For what acts on a pointer's event, which doesn't count its clicks. */
export const continuesClick = ({ timeStamp, clientX, clientY }: PointerEvent): boolean =>
  first !== null &&
  timeStamp - first.event.timeStamp < DOUBLE_CLICK.ms &&
  Math.hypot(clientX - first.event.clientX, clientY - first.event.clientY) <= DOUBLE_CLICK.pixels;

function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
