import { type RefObject, useLayoutEffect, useRef } from "react";
import { isFocusLost } from "./what-goes.ts";

/**
 * A control that is disabled or taken away drops the keyboard's focus. Once that is over, the focus
 * goes to the given element: before anything else can claim it.
 */
export function useFocusAfter(isAway: boolean, target: RefObject<HTMLElement | null>): void {
  const wasAway = useRef(false);
  useLayoutEffect(() => {
    if (wasAway.current && !isAway) focusIfLost(target.current);
    wasAway.current = isAway;
  }, [isAway, target]);
}

/** Not where the user has gone on to write or to read elsewhere. */
export function focusIfLost(element: HTMLElement | null | undefined): void {
  if (isFocusLost()) element?.focus({ preventScroll: true });
}

/** The same for a menu, which gives the focus back to its button only after it has gone. */
export function leaveTakenFocus(closing: Event): void {
  if (!isFocusLost()) closing.preventDefault();
}
