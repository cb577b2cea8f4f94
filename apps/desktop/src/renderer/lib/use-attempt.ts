import { useEffect, useRef, useState } from "react";

/**
 * For work whose failure is said elsewhere: whether it runs, and what follows its success. Nothing
 * follows once the component is gone: a form that was left must not close its successor.
 */
export function useAttempt() {
  const [busy, setBusy] = useState(false);
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);

  const attempt = async (work: () => Promise<unknown>, onDone?: () => void) => {
    if (busy) return;
    setBusy(true);
    await work().then(
      () => isMounted.current && onDone?.(),
      () => {},
    );
    setBusy(false);
  };
  return [busy, attempt] as const;
}
