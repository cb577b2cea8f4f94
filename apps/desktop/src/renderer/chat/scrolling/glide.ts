/** In milliseconds. */
const SLIDE = 280;
/** The slide rests for the remainder: one that ended between two lines would cost the page a frame. */
const WHOLE = 1000;

/**
 * Makes a scroll that has already happened look smooth: the content starts from where it was seen
 * and slides into its place. The browser plays that by itself, so the page has no work between two
 * scrolls, and a busy page doesn't make it stutter.
 */
export function createGlide(content: HTMLElement) {
  let running: Animation | undefined;
  /** Or the slide would lengthen what can be scrolled. At rest, the browser would misjudge what it clips. */
  const clip = (isSliding: boolean) =>
    content.parentElement?.style.setProperty("overflow-y", isSliding ? "clip" : null);

  return {
    /** Adds so many pixels to the way that is left, which is never longer than `longest`. */
    slide(way: number, longest: number): void {
      const from = Math.min(offsetOf(content) + way, longest);
      running?.cancel();
      running = content.animate(
        [
          { translate: `0 ${from}px`, easing: "cubic-bezier(0.25, 1, 0.5, 1)" },
          { translate: "0 0", offset: SLIDE / WHOLE },
          { translate: "0 0" },
        ],
        WHOLE,
      );
      // Left to itself it would begin a frame later, and the motion would halt at every new line.
      running.startTime = document.timeline.currentTime;
      running.onfinish = () => clip(false);
      clip(true);
    },
    /** What is held stands still where it is seen, and slides on afterwards. */
    hold(isHeld: boolean): void {
      if (isHeld && running?.playState === "running") running.pause();
      if (!isHeld && running?.playState === "paused") running.play();
    },
    /** Answers how many pixels were left. */
    stop(): number {
      if (!running) return 0;
      const rest = offsetOf(content);
      running.cancel();
      running = undefined;
      clip(false);
      return rest;
    },
  };
}

function offsetOf(content: HTMLElement): number {
  const [, offset = "0"] = getComputedStyle(content).translate.split(" ");
  return Number.parseFloat(offset);
}
