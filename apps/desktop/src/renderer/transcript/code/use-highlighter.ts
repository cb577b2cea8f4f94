import { useEffect } from "react";
import { create } from "zustand";

export type Highlighter = typeof import("./highlight.ts");

const useLoaded = create<{ readonly highlighter?: Highlighter }>(() => ({}));

/** The languages are loaded with the first code that needs them, which is plain until they are there. */
export function useHighlighter(isNeeded = true): Highlighter | undefined {
  const highlighter = useLoaded((state) => (isNeeded ? state.highlighter : undefined));
  useEffect(() => {
    if (!isNeeded || highlighter) return;
    import("./highlight.ts").then(
      (highlighter) => useLoaded.setState({ highlighter }),
      (failure) => console.error("[Chat] Failed to load the highlighter:", failure),
    );
  }, [isNeeded, highlighter]);
  return highlighter;
}
