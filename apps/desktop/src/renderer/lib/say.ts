import { useEffect, useRef } from "react";

declare global {
  interface Document {
    /** TypeScript doesn't know it yet. Unit tests have no such document, or none at all. */
    ariaNotify?(text: string): void;
  }
}

/** What comes in one moment is passed on as one: some screen readers lose what follows another so soon. */
const MOMENT_MS = 300;
let coming: string[] = [];

/**
 * Has a screen reader say what has just appeared by itself, after what it is saying already. Once, and in
 * words that stand by themselves: whoever hears them may be anywhere in the application.
 */
export function say(text: string): void {
  coming.push(text);
  if (coming.length > 1) return;
  setTimeout(() => {
    globalThis.document?.ariaNotify?.(coming.join("\n"));
    coming = [];
  }, MOMENT_MS);
}

interface Spoken {
  /** Also how it stands at first. */
  readonly isNews?: boolean;
  /** Tells one from the other; without it, the text does. */
  readonly state?: string;
}

/** Says how something stands each time that changes. */
export function useSpoken(
  text: string | null,
  { isNews = false, state = text ?? "" }: Spoken = {},
): void {
  const said = useRef(isNews ? null : state);
  useEffect(() => {
    if (state === said.current) return;
    said.current = state;
    if (text) say(text);
  }, [text, state]);
}
