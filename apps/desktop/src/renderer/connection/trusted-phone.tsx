import { api } from "../lib/bridge.ts";
import { useRead } from "../lib/use-read.ts";
import { ReadFailure, Reading } from "../ui/read-state.tsx";

/** Whether the account has a trusted phone. The way to add one hangs on it, so it is never guessed. */
export interface TrustedPhone {
  readonly state: "reading" | "failed" | "none" | "some";
  readonly retry: () => void;
}

export function useTrustedPhone(): TrustedPhone {
  const { value: count, failure, reload: retry } = useRead(countPhones);
  if (failure !== null) return { state: "failed", retry };
  if (count === undefined) return { state: "reading", retry };
  return { state: count > 0 ? "some" : "none", retry };
}

const countPhones = () => api().signersActiveCount();

/** Stands in for what can't be said until the answer is there. */
export function TrustedPhoneUnknown({ state, retry }: TrustedPhone) {
  return state === "failed" ? (
    <ReadFailure onRetry={retry}>Could not check whether your account has a phone.</ReadFailure>
  ) : (
    <Reading>Checking your account…</Reading>
  );
}
