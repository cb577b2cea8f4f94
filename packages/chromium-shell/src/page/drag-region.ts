/**
 * Lets a window be dragged by the parts of its page whose style says `app-region: drag`. Chromium
 * reads that style but doesn't act on it.
 *
 * The function is sent into pages as source text and refers to nothing outside itself.
 */
export function followDragRegions() {
  const isDragRegion = (element: Element | null): boolean => {
    if (!element) return false;
    const region = getComputedStyle(element).getPropertyValue("app-region");
    return region === "drag" || (region !== "no-drag" && isDragRegion(element.parentElement));
  };

  addEventListener("pointerdown", (press) => {
    const { target } = press;
    if (press.button !== 0 || !(target instanceof Element) || !isDragRegion(target)) return;
    const grip = { x: press.screenX - screenX, y: press.screenY - screenY };
    const drag = new AbortController();
    const { signal } = drag;
    document.documentElement.setPointerCapture(press.pointerId);
    addEventListener(
      "pointermove",
      (move) => moveTo(move.screenX - grip.x, move.screenY - grip.y),
      { signal },
    );
    for (const end of ["pointerup", "pointercancel"])
      addEventListener(end, () => drag.abort(), { signal });
  });
}
