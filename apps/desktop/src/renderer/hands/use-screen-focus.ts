import { type RefObject, useEffect } from "react";

/**
 * Gives the focus to the heading of each screen that follows another in the frame, unless the screen
 * has taken it itself. The keyboard goes on from there, and a screen reader says where one is.
 */
export function useScreenFocus(frameRef: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const frame = frameRef.current;
    if (!frame) return;
    let title: string | undefined;
    const follow = () => {
      const heading = frame.querySelector("h1");
      if (heading?.textContent === title) return;
      title = heading?.textContent;
      if (!heading || frame.contains(document.activeElement)) return;
      heading.tabIndex = -1;
      heading.style.outline = "none";
      heading.focus();
    };
    const screens = new MutationObserver(follow);
    screens.observe(frame, { childList: true, subtree: true, characterData: true });
    follow();
    return () => screens.disconnect();
  }, [frameRef]);
}
