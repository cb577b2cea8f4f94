import { useSyncExternalStore } from "react";

/** Asked at the moment of a movement; a component that stays on screen follows the setting instead. */
export function prefersReducedMotion(): boolean {
  return query()?.matches ?? false;
}

export function useReducedMotion(): boolean {
  return useSyncExternalStore(follow, prefersReducedMotion);
}

function follow(onChange: () => void): () => void {
  const setting = query();
  setting?.addEventListener?.("change", onChange);
  return () => setting?.removeEventListener?.("change", onChange);
}

function query(): MediaQueryList | undefined {
  return globalThis.matchMedia?.("(prefers-reduced-motion: reduce)");
}
