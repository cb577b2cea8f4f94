let isWriting = false;
/** These have no use for keys: the focus is there only because its last place has gone. */
const KEYLESS = "body, [role=status], [tabindex='-1']:not([role], input, textarea, button)";

// A key or a press that does something comes before what it does; a letter's input follows it. Of a
// control that is pressed through a screen reader the page hears only the click.
for (const type of ["keydown", "pointerdown", "click", "input"]) {
  const note = (event: Event) => {
    if (event instanceof KeyboardEvent && !leadsOn(event)) return;
    // What is typed into an agent's browser, passwords too, makes no input of the page's own.
    const isInBrowser = type === "keydown" && event.target instanceof HTMLCanvasElement;
    // What has been sent leaves its field empty.
    const isText = event instanceof InputEvent && Reflect.get(event.target ?? {}, "value") !== "";
    isWriting = isText || isInBrowser;
  };
  addEventListener(type, note, true);
}

/** Whoever types on after the field has gone, with Return too, is still writing for it. */
const leadsOn = ({ target, key, ctrlKey, metaKey }: KeyboardEvent): boolean =>
  !(target instanceof Element && target.matches(KEYLESS)) ||
  key === "Tab" ||
  key === "Escape" ||
  ctrlKey ||
  metaKey;

/**
 * Whether the user is in the midst of writing something. A field that is taken away then, say because its
 * chat was deleted elsewhere, must not pass the keyboard on: a button would be pressed with the next
 * space, and another field would get the rest, to be sent with Return. What is typed goes nowhere until
 * the user goes on, by a click, Tab, Escape or a shortcut.
 */
export const isTyping = (): boolean => isWriting;

/**
 * For what no event of the page tells: a shortcut takes the very field away in which the user has begun a
 * sentence, or the menu of a Mac, which lies outside of the page, leads on.
 */
export function noteTyping(isTyping: boolean): void {
  isWriting = isTyping;
}
