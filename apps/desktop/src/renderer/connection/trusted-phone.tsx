import { useCallback, useEffect, useRef, useState } from "react";
import { api } from "../lib/bridge.ts";
import { ReadFailure, Reading } from "../ui/read-state.tsx";

/** Whether the account has a trusted phone. The way to add one hangs on it, so it is never guessed. */
export interface TrustedPhone {
  readonly state: "reading" | "failed" | "none" | "some";
  readonly retry: () => void;
}

export function useTrustedPhone(): TrustedPhone {
  const [state, setState] = useState<TrustedPhone["state"]>("reading");
  const newest = useRef(0);
  const read = useCallback(async () => {
    newest.current += 1;
    const own = newest.current;
    setState("reading");
    const count = await api()
      .signersActiveCount()
      .catch(() => null);
    if (own !== newest.current) return;
    if (count === null) setState("failed");
    else setState(count > 0 ? "some" : "none");
  }, []);
  useEffect(() => {
    read();
  }, [read]);
  return { state, retry: read };
}

/** Stands in for what can't be said until the answer is there. */
export function TrustedPhoneUnknown({ state, retry }: TrustedPhone) {
  return state === "failed" ? (
    <ReadFailure onRetry={retry}>Could not check whether your account has a phone.</ReadFailure>
  ) : (
    <Reading>Checking your account…</Reading>
  );
}
