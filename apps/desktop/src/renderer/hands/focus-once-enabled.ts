import { isFocusLost } from "./what-goes.ts";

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
  page.addEventListener("pointerdown", () => (off = null), true);
  new MutationObserver(() => {
    if (!off || off.matches(":disabled")) return;
    if (isFocusLost()) off.focus({ preventScroll: true });
    off = null;
  }).observe(page, { subtree: true, attributeFilter: ["disabled"] });
}

/** What has the focus, or is about to get it back. */
export const focusOwner = (): Element | null =>
  document.activeElement === document.body ? off : document.activeElement;
