const HIDDEN_PAGE_MS = 100;

/** Runs things before the page is drawn next, but not within the pause after the one before. */
export function pacedFrames(pauseMs: number): (run: () => void) => void {
  let lastRun = Number.NEGATIVE_INFINITY;
  return (run) => {
    const runInFrame = () =>
      beforeNextFrame(() => {
        lastRun = performance.now();
        run();
      });
    const rest = lastRun + pauseMs - performance.now();
    if (rest > 0) setTimeout(runInFrame, Math.min(rest, pauseMs));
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
