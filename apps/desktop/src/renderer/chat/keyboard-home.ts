import { createRef } from "react";
import { screenTitle } from "../lib/screen-title.ts";
import { giveLostFocus } from "../lib/use-focus-return.ts";
import { watchTyping } from "../lib/watch-typing.ts";

/** Where the user writes to the chat on show. */
export const messageBox = createRef<HTMLTextAreaElement>();

/** Unless something else has the keyboard. In some chats nothing can be written. */
export function goHome(): void {
  giveLostFocus(messageBox.current);
  giveLostFocus(screenTitle());
}

/**
 * The ref of the chat screen, whose controls go when they have done their work: Stop, an answer, a
 * tab's cross. Where nothing else has claimed the keyboard by the next frame, it goes home. So it
 * does when what led to the screen has gone with its page.
 */
export function returnHome(screen: HTMLElement | null): (() => void) | undefined {
  if (!screen) return;
  goHome();
  const ending = new AbortController();
  const isTyping = watchTyping(screen, ending.signal);
  let focused: EventTarget | null = screen.querySelector(":focus");
  const note = ({ target }: FocusEvent) => {
    focused = target;
  };
  const changes = new MutationObserver(() => {
    if (!(focused instanceof Node) || focused.isConnected) return;
    focused = null;
    if (!isTyping()) requestAnimationFrame(goHome);
  });
  screen.addEventListener("focusin", note, { signal: ending.signal });
  changes.observe(screen, { subtree: true, childList: true });
  return () => {
    ending.abort();
    changes.disconnect();
  };
}
