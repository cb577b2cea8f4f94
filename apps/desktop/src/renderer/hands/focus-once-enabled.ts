import { isFocusLost } from "./inherit-focus.ts";
import { continuesClick } from "./stray-presses.ts";

/** What has lost the focus because it was switched off. */
let off: HTMLElement | null = null;

/**
 * A control that is switched off while its work runs loses the focus. It gets it back as soon as it is
 * on again, unless the user has gone on elsewhere.
 */
export function focusOnceEnabled(page: Document): void {
  page.addEventListener("focusout", ({ target }) => {
    if (target instanceof HTMLElement && target.matches(":disabled")) off = target;
  });
  const goOn = (press: PointerEvent) => {
    if (!continuesClick(press)) off = null;
  };
  page.addEventListener("pointerdown", goOn, true);
  new MutationObserver(() => {
    if (!off || off.matches(":disabled")) return;
    if (isFocusLost()) off.focus({ preventScroll: true });
    off = null;
  }).observe(page, { subtree: true, attributeFilter: ["disabled"] });
}

/** What has the focus, or is about to get it back. */
export const focusOwner = (): Element | null =>
  document.activeElement === document.body ? off : document.activeElement;
