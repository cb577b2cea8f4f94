/**
 * Answers whether the user is in the midst of writing something. A field that is taken away then, say
 * because its chat was deleted elsewhere, must not pass the keyboard on: a button would be pressed
 * with the next space, and another field would get the rest, to be sent with Return.
 */
export function watchTyping(area: EventTarget, signal: AbortSignal): () => boolean {
  let isTyping = false;
  const note = (event: Event) => {
    isTyping = event instanceof InputEvent;
  };
  // A key or a press that does something comes before what it does; a letter's input follows it.
  for (const type of ["keydown", "pointerdown", "input"]) {
    area.addEventListener(type, note, { capture: true, signal });
  }
  return () => isTyping;
}
