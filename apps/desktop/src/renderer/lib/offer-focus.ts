/**
 * For an answer that comes when it comes: whoever types somewhere by then, or is in a dialog, isn't
 * interrupted.
 */
export function offerFocus(element: HTMLElement | null | undefined): void {
  const { activeElement } = document;
  const dialog = activeElement?.closest("[role=dialog]");
  const isBusy =
    activeElement?.matches("input, textarea, canvas") ||
    (dialog && !dialog.contains(element ?? null));
  if (!isBusy) element?.focus();
}
