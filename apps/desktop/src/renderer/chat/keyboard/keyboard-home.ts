import { createRef } from "react";
import { letter } from "../../../shared/shortcuts.ts";
import { isChord } from "../../hands/is-chord.ts";
import { isTyping } from "../../hands/typing.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { isResting, screenTitle } from "../../hands/what-goes.ts";

/** Where the user writes to the chat on show. */
export const messageBox = createRef<HTMLTextAreaElement>();

/**
 * Unless something else has the keyboard. In some chats nothing can be written, and where the last one went
 * in the middle of a sentence, the rest isn't meant for this one.
 */
export function goHome(): void {
  if (!isTyping()) focusIfLost(messageBox.current);
  focusIfLost(screenTitle());
}

/**
 * What does something with letters itself, and all that lies over the chat or beside it: there somebody
 * may still be typing a password for the agent's browser, which has just ended.
 */
const TAKES_LETTERS =
  "input, textarea, select, canvas, aside, [role=dialog], [role=menu], [role=listbox], [role=combobox]";

/** It types a sign, or pastes. A space scrolls, or presses the button that has the focus. */
function isWriting(press: KeyboardEvent): boolean {
  const { key, ctrlKey, metaKey, altKey } = press;
  if ((ctrlKey || metaKey) && !altKey) return isChord(press, letter("v"));
  const isSign = key === "Dead" || (key !== " " && [...key].length === 1);
  return isSign && (!altKey || press.getModifierState("AltGraph"));
}

/**
 * The ref of the chat screen, whose controls go when they have done their work: Stop, an answer, a
 * tab's cross. Where nothing else has claimed the keyboard by the next frame, it goes home. So it
 * does when what led to the screen has gone with its page, and when somebody writes after a press on
 * what takes no letters: a reply to copy from, a button, the tab on show.
 */
export function returnHome(screen: HTMLElement | null): (() => void) | undefined {
  if (!screen) return;
  goHome();
  const ending = new AbortController();
  let focused: EventTarget | null = screen.querySelector(":focus");
  const note = ({ target }: FocusEvent) => {
    if (!isResting(target)) focused = target;
  };
  const changes = new MutationObserver(() => {
    if (!(focused instanceof Node) || focused.isConnected) return;
    focused = null;
    requestAnimationFrame(goHome);
  });
  const takeWriting = (press: KeyboardEvent) => {
    const owner = document.activeElement;
    if (press.defaultPrevented || isTyping() || owner?.closest(TAKES_LETTERS)) return;
    // The letter itself comes after its key.
    if (isWriting(press)) messageBox.current?.focus();
  };
  addEventListener("keydown", takeWriting, { signal: ending.signal });
  screen.addEventListener("focusin", note, { signal: ending.signal });
  changes.observe(screen, { subtree: true, childList: true });
  return () => {
    ending.abort();
    changes.disconnect();
  };
}
