/** Asked at the moment of a movement; a component that stays on screen follows the setting instead. */
export function prefersReducedMotion(): boolean {
  return globalThis.matchMedia?.("(prefers-reduced-motion: reduce)").matches ?? false;
}
