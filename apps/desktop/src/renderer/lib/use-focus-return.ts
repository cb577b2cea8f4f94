import { type RefObject, useEffect, useRef } from "react";

/**
 * A control that is disabled or taken away drops the keyboard's focus. Once that is over, the focus
 * goes to the given element, unless the user has put it somewhere else.
 */
export function useFocusReturn(isAway: boolean, target: RefObject<HTMLElement | null>): void {
  const wasAway = useRef(false);
  useEffect(() => {
    if (wasAway.current && !isAway && isFocusLost()) target.current?.focus();
    wasAway.current = isAway;
  }, [isAway, target]);
}

export const isFocusLost = (): boolean => document.activeElement === document.body;
