const GLIDE: KeyframeAnimationOptions = { duration: 280, easing: "cubic-bezier(0.25, 1, 0.5, 1)" };

/**
 * Makes a scroll that has already happened look smooth: the content starts from where it was seen
 * and slides into its place. The browser plays that by itself, so the page has no work between two
 * scrolls, and a busy page doesn't make it stutter.
 *
 * The content's parent must clip it, or the slide would lengthen what can be scrolled.
 */
export function createGlide(content: HTMLElement) {
  let running: { animation: Animation; from: number } | undefined;

  const rest = () => {
    const progress = running?.animation.effect?.getComputedTiming().progress ?? 1;
    return (running?.from ?? 0) * (1 - progress);
  };

  /** Adds so many pixels to the way that is left, which is never longer than `longest`. */
  return (way: number, longest: number): void => {
    const from = Math.min(rest() + way, longest);
    running?.animation.cancel();
    const animation = content.animate({ translate: [`0 ${from}px`, "0 0"] }, GLIDE);
    // Left to itself it would begin a frame later, and the motion would halt at every new line.
    animation.startTime = document.timeline.currentTime;
    running = { animation, from };
  };
}
