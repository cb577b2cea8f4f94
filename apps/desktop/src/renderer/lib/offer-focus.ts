/**
 * For an answer that comes when it comes: whoever writes somewhere by then, or is in a dialog, isn't
 * interrupted. The message box may just have the focus because nothing else had it.
 */
export function offerFocus(element: HTMLElement | null | undefined, how?: FocusOptions): void {
  const { activeElement } = document;
  const dialog = activeElement?.closest("[role=dialog]");
  const isBusy =
    activeElement?.matches("input, textarea:not(:placeholder-shown), canvas") ||
    (dialog && !dialog.contains(element ?? null));
  if (!isBusy) element?.focus(how);
}
