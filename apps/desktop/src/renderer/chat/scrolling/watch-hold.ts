interface HoldCalls {
  readonly onHold: () => void;
  readonly onLetGo: () => void;
}

/**
 * Tells while a text is in the user's hands: something in it is pressed or selected. What moves then
 * would be selected by its own movement, or slip away from under the pointer.
 */
export function watchHold(
  text: HTMLElement,
  { onHold, onLetGo }: HoldCalls,
  signal: AbortSignal,
): () => boolean {
  let isPressed = false;
  let isSelected = false;

  const isHeld = () => isPressed || isSelected;
  const note = (isPressedNow: boolean, isSelectedNow: boolean) => {
    const wasHeld = isHeld();
    isPressed = isPressedNow;
    isSelected = isSelectedNow;
    if (isHeld() !== wasHeld) (wasHeld ? onLetGo : onHold)();
  };
  const press = () => note(true, isSelected);
  const release = () => note(false, isSelected);
  const select = () => note(isPressed, hasSelected(text));

  text.addEventListener("pointerdown", press, { signal });
  for (const end of ["pointerup", "pointercancel"]) {
    // What the press does comes first: it may select something, or unfold it.
    addEventListener(end, () => isPressed && requestAnimationFrame(release), { signal });
  }
  document.addEventListener("selectionchange", select, { signal });
  return isHeld;
}

function hasSelected(text: HTMLElement): boolean {
  const selection = getSelection();
  return selection?.type === "Range" && selection.containsNode(text, true);
}
