import { onHqSwitch } from "./hq-store.ts";

interface KeptPlace {
  /** As a `ref` of what scrolls: takes it back there, and follows the user from then on. */
  readonly keep: (box: HTMLElement | null) => (() => void) | undefined;
  /** Once more, when the content has got its height. */
  readonly restore: (box: HTMLElement | null) => void;
}

/** How far a screen was scrolled, for whoever comes back to it. Another HQ's begins at the top. */
export function createKeptPlace(): KeptPlace {
  let place = 0;
  onHqSwitch(() => {
    place = 0;
  });
  const restore = (box: HTMLElement | null) => {
    if (box) box.scrollTop = place;
  };
  return {
    restore,
    keep(box) {
      if (!box) return;
      restore(box);
      const note = () => {
        place = box.scrollTop;
      };
      box.addEventListener("scroll", note);
      return () => box.removeEventListener("scroll", note);
    },
  };
}
