/** The places that Tab visits in a modal sheet, in document order. */
export function closeSheetFocusables(sheet: Element): HTMLElement[] {
  return [...sheet.querySelectorAll<HTMLElement>("button:not(:disabled), input:not(:disabled)")];
}
