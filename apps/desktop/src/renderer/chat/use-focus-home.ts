import { type RefObject, useEffect, useRef } from "react";
import { takeFocus } from "./take-focus.ts";

const TYPING = ["keydown", "pointerdown", "input"];

/**
 * A ref for a screen whose controls go when they have done their work: Stop, an answer, a tab's
 * cross. Where nothing else has claimed the keyboard by the next frame, `home` gets it; but not from a
 * field that was taken away in the midst of a word, like the answer to what was answered elsewhere:
 * the rest of it would be written there, and sent with Return.
 */
export function useFocusHome(
  home: RefObject<HTMLElement | null>,
): RefObject<HTMLDivElement | null> {
  const screen = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const area = screen.current;
    if (!area) return;
    let focused: EventTarget | null = null;
    let isTyping = false;
    const note = ({ target }: FocusEvent) => {
      focused = target;
      isTyping = false;
    };
    const noteTyping = (event: Event) => {
      isTyping = event instanceof InputEvent;
    };
    const changes = new MutationObserver(() => {
      if (!(focused instanceof Node) || focused.isConnected) return;
      focused = null;
      if (isTyping) return;
      requestAnimationFrame(() => takeFocus(home.current));
    });
    area.addEventListener("focusin", note);
    // A key or a press that does something comes before what it does; a letter's input follows it.
    for (const type of TYPING) area.addEventListener(type, noteTyping, true);
    changes.observe(area, { subtree: true, childList: true });
    return () => {
      area.removeEventListener("focusin", note);
      for (const type of TYPING) area.removeEventListener(type, noteTyping, true);
      changes.disconnect();
    };
  }, [home]);
  return screen;
}
