/** For a focus that was lost with the control that had it: nobody is interrupted in typing. */
export function takeFocus(element: HTMLElement | null | undefined): void {
  if (document.activeElement === document.body) element?.focus();
}
