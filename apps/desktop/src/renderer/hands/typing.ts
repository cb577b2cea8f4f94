let isWriting = false;
// A key or a press that does something comes before what it does; a letter's input follows it. Of a
// control that is pressed through a screen reader the page hears only the click.
for (const type of ["keydown", "pointerdown", "click", "input"]) {
  const note = (event: Event) => {
    // Whoever types on after the field has gone is still writing.
    const isLetter = event instanceof KeyboardEvent && event.key.length === 1;
    if (isLetter && event.target === document.body) return;
    // What is typed into an agent's browser, passwords too, makes no input of the page's own.
    const isInBrowser = type === "keydown" && event.target instanceof HTMLCanvasElement;
    // What has been sent leaves its field empty.
    const isText = event instanceof InputEvent && Reflect.get(event.target ?? {}, "value") !== "";
    isWriting = isText || isInBrowser;
  };
  addEventListener(type, note, true);
}

/**
 * Whether the user is in the midst of writing something. A field that is taken away then, say because its
 * chat was deleted elsewhere, must not pass the keyboard on: a button would be pressed with the next
 * space, and another field would get the rest, to be sent with Return.
 */
export const isTyping = (): boolean => isWriting;

/** After so long without a letter the user has stopped for now. */
const TYPING_PAUSE_MS = 700;
let ignoredUntil = 0;

/**
 * Drops what is typed until the user pauses. Where the whole screen changes under a sentence, the next
 * field to have the keyboard belongs to something else.
 */
export function ignoreTyping(): void {
  ignoredUntil = performance.now() + TYPING_PAUSE_MS;
}

const drop = (event: KeyboardEvent) => {
  if (event.timeStamp >= ignoredUntil) return;
  event.preventDefault();
  event.stopImmediatePropagation();
  ignoreTyping();
};
addEventListener("keydown", drop, true);
