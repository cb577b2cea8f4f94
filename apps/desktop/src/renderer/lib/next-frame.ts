const HIDDEN_PAGE_MS = 100;

/** Runs something before the page is drawn next. A hidden page isn't drawn, but its work goes on. */
export function beforeNextFrame(run: () => void): void {
  const once = () => {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
    run();
  };
  const frame = requestAnimationFrame(once);
  const timer = setTimeout(once, HIDDEN_PAGE_MS);
}
