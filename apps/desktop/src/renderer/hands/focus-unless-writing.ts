/** A field that is switched off may keep the focus for a moment more, and nobody writes there. */
const WRITTEN_IN = "input:not(:disabled), textarea:not(:disabled, :placeholder-shown), canvas";

/**
 * For an answer that comes when it comes: whoever writes somewhere by then, or is in a dialog, isn't
 * interrupted. The message box may just have the focus because nothing else had it.
 */
export function focusUnlessWriting(
  element: HTMLElement | null | undefined,
  how?: FocusOptions,
): void {
  if (!isWritingElsewhere(element)) element?.focus(how);
}

/** The same for what opens over everything else, or only `within` a dialog. */
export function isWritingElsewhere(within: Element | null = null): boolean {
  const { activeElement } = document;
  const dialog = activeElement?.closest("[role=dialog]");
  return Boolean(activeElement?.matches(WRITTEN_IN) || (dialog && !dialog.contains(within)));
}
