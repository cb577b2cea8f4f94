import { useRef, useState } from "react";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { useFocusAfterWork } from "../lib/use-focus-after-work.ts";

export const SAVE_FAILED = "Could not save. Try again.";

interface Write {
  readonly busy: boolean;
  /** Why the last one failed, until the next begins. */
  readonly failure: string | null;
  /** Does nothing while another one runs. */
  readonly run: (work: () => Promise<unknown>) => Promise<void>;
}

/** One change at a time, with what its controls need to say about it. */
export function useWrite(
  failureText: string | ((error: unknown) => string) = ipcErrorMessage,
): Write {
  const [busy, setBusy] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const isRunning = useRef(false);
  const keepFocus = useFocusAfterWork(busy);

  const run: Write["run"] = async (work) => {
    if (isRunning.current) return;
    isRunning.current = true;
    keepFocus();
    setBusy(true);
    setFailure(null);
    try {
      await work();
    } catch (error) {
      setFailure(typeof failureText === "string" ? failureText : failureText(error));
    }
    isRunning.current = false;
    setBusy(false);
  };
  return { busy, failure, run };
}
