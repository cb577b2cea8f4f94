import { holdStill } from "./hold-still.ts";
import { inheritFocus } from "./inherit-focus.ts";

/**
 * A ref for a whole screen: whatever comes and goes in it, nothing slides under the pointer, and the
 * keyboard is never left on something that acts. `Page` has it for all that stands in it.
 */
export function steady(screen: HTMLElement | null): () => void {
  const ends = [holdStill(screen), inheritFocus(screen)];
  return () => {
    for (const end of ends) end?.();
  };
}
