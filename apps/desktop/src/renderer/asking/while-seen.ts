/**
 * Runs something once the page was in sight for so long without a break: for what should have been
 * read by then. The answer ends it.
 */
export function onceSeenFor(milliseconds: number, run: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const end = () => {
    clearTimeout(timer);
    document.removeEventListener("visibilitychange", count);
  };
  const count = () => {
    clearTimeout(timer);
    if (!document.hidden)
      timer = setTimeout(() => {
        end();
        run();
      }, milliseconds);
  };
  count();
  document.addEventListener("visibilitychange", count);
  return end;
}

/**
 * Runs something every so often, but not for a page that nobody can see: it rests, and catches up as
 * soon as it is seen again. The answer ends it.
 */
export function whileSeen(run: () => void, milliseconds: number): () => void {
  let isDue = false;
  const beat = () => {
    isDue = document.hidden;
    if (!isDue) run();
  };
  const onVisibilityChange = () => {
    if (isDue) beat();
  };
  const timer = setInterval(beat, milliseconds);
  document.addEventListener("visibilitychange", onVisibilityChange);
  return () => {
    clearInterval(timer);
    document.removeEventListener("visibilitychange", onVisibilityChange);
  };
}
