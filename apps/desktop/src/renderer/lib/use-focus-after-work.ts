import { useEffect, useRef } from "react";

/**
 * A control that is off while its work runs loses the focus; afterwards it gets it back. Call the
 * answer as the work begins.
 */
export function useFocusAfterWork(busy: boolean): () => void {
  const focused = useRef<Element | null>(null);
  useEffect(() => {
    const isLost = !busy && document.activeElement === document.body;
    if (isLost && focused.current instanceof HTMLElement) {
      focused.current.focus({ preventScroll: true });
    }
  }, [busy]);
  return () => {
    focused.current = document.activeElement;
  };
}
