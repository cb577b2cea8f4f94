import { useEffect, useState } from "react";

export type CopyState = "idle" | "pending" | "copied" | "failed";

const COPIED_MS = 1500;

/** Copies a text. What became of a copy is told only while the text is still the one copied. */
export function useCopy(text: string): readonly [CopyState, copy: () => void] {
  const [last, setLast] = useState<{ readonly text: string; readonly state: CopyState }>();
  const state = last?.text === text ? last.state : "idle";

  useEffect(() => {
    if (state !== "copied") return;
    const timer = setTimeout(() => setLast(undefined), COPIED_MS);
    return () => clearTimeout(timer);
  }, [state]);

  const copy = () => {
    if (!text) return;
    const end = (state: CopyState) => () =>
      setLast((current) => (current?.text === text ? { text, state } : current));
    setLast({ text, state: "pending" });
    navigator.clipboard.writeText(text).then(end("copied"), end("failed"));
  };
  return [state, copy];
}
