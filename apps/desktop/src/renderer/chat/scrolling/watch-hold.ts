/**
 * Tells whether a text is in the user's hands: something in it is pressed or selected. What moves then
 * would be selected by its own movement, or slip away from under the pointer.
 */
export function watchHold(
  text: HTMLElement,
  onChange: () => void,
  signal: AbortSignal,
): () => boolean {
  let isPressed = false;
  let isSelected = false;

  const press = (isPressedNow: boolean) => {
    isPressed = isPressedNow;
    onChange();
  };
  const select = () => {
    if (hasSelected(text) === isSelected) return;
    isSelected = !isSelected;
    onChange();
  };
  text.addEventListener("pointerdown", () => press(true), { signal });
  for (const end of ["pointerup", "pointercancel"]) {
    // What the press does comes first: it may select something, or unfold it.
    addEventListener(end, () => isPressed && requestAnimationFrame(() => press(false)), { signal });
  }
  document.addEventListener("selectionchange", select, { signal });
  return () => isPressed || isSelected;
}

function hasSelected(text: HTMLElement): boolean {
  const selection = getSelection();
  return selection?.type === "Range" && selection.containsNode(text, true);
}
