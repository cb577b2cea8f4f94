import { type RefObject, useEffect, useRef } from "react";
import { watchTyping } from "../lib/watch-typing.ts";
import { takeFocus } from "./take-focus.ts";

/**
 * A ref for a screen whose controls go when they have done their work: Stop, an answer, a tab's
 * cross. Where nothing else has claimed the keyboard by the next frame, `home` gets it, or `title`
 * where nothing can be written. So it is when what led to the screen has gone with its page.
 */
export function useFocusHome(
  home: RefObject<HTMLElement | null>,
  title: RefObject<HTMLElement | null>,
): RefObject<HTMLDivElement | null> {
  const screen = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const area = screen.current;
    if (!area) return;
    const goHome = () => {
      takeFocus(home.current);
      takeFocus(title.current);
    };
    goHome();
    const ending = new AbortController();
    const isTyping = watchTyping(area, ending.signal);
    let focused: EventTarget | null = area.querySelector(":focus");
    const note = ({ target }: FocusEvent) => {
      focused = target;
    };
    const changes = new MutationObserver(() => {
      if (!(focused instanceof Node) || focused.isConnected) return;
      focused = null;
      if (!isTyping()) requestAnimationFrame(goHome);
    });
    area.addEventListener("focusin", note, { signal: ending.signal });
    changes.observe(area, { subtree: true, childList: true });
    return () => {
      ending.abort();
      changes.disconnect();
    };
  }, [home, title]);
  return screen;
}
