const HIDDEN_PAGE_MS = 100;
/** What is drawn often may take up this share of the page's time; the rest is for typing and scrolling. */
const SHARE = 0.06;
const LONGEST_PAUSE_MS = 200;

/**
 * Runs things before the page is drawn next, but not within the pause after the one before. The pause
 * is longer where it takes the page long to draw them.
 */
export function pacedFrames(pauseMs: number): (run: () => void) => void {
  let nextRun = Number.NEGATIVE_INFINITY;
  return (run) => {
    const runInFrame = () =>
      beforeNextFrame(() => {
        const began = performance.now();
        nextRun = began + pauseMs;
        run();
        // Has its turn once the page is drawn.
        setTimeout(() => {
          const pause = Math.min((performance.now() - began) / SHARE, LONGEST_PAUSE_MS);
          nextRun = began + Math.max(pause, pauseMs);
        });
      });
    const rest = nextRun - performance.now();
    if (rest > 0) setTimeout(runInFrame, rest);
    else runInFrame();
  };
}

/** A hidden page isn't drawn, but its work goes on. */
function beforeNextFrame(run: () => void): void {
  const once = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    run();
  };
  const frame = requestAnimationFrame(once);
  const timer = setTimeout(once, HIDDEN_PAGE_MS);
}
