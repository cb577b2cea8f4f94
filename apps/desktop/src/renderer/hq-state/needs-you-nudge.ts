import { useNeedsYouStore } from "./needs-you-store.ts";

const NEEDS_YOU_NUDGE_MIN_MS = 2000;

/** Reads again who needs the user; a wish that comes too soon after the last is served later. */
export function createNeedsYouNudge(): { nudge(): void; cancel(): void } {
  let lastNudge = Number.NEGATIVE_INFINITY;
  let timer: ReturnType<typeof setTimeout> | undefined;

  function reload(): void {
    timer = undefined;
    lastNudge = performance.now();
    void useNeedsYouStore.getState().load();
  }

  return {
    nudge() {
      if (timer !== undefined) return;
      const wait = lastNudge + NEEDS_YOU_NUDGE_MIN_MS - performance.now();
      if (wait > 0) timer = setTimeout(reload, wait);
      else reload();
    },
    cancel: () => clearTimeout(timer),
  };
}
