import { useRead } from "../asking/use-read.ts";
import { api } from "../lib/api.ts";
import { ReadFailure, Reading } from "../ui/read-state.tsx";

/** Whether the account has a trusted phone. The way to add one hangs on it, so it is never guessed. */
export interface TrustedPhone {
  readonly state: "reading" | "failed" | "none" | "some";
  readonly retry: () => void;
}

export function useTrustedPhone(): TrustedPhone {
  const { value: count, failure, reload: retry } = useRead(api.signersActiveCount);
  // What is known outlasts a failed read: one comes by itself as soon as a phone was added.
  if (count !== undefined) return { state: count > 0 ? "some" : "none", retry };
  return { state: failure === null ? "reading" : "failed", retry };
}

/** Stands in for what can't be said until the answer is there. */
export function TrustedPhoneUnknown({ state, retry }: TrustedPhone) {
  return state === "failed" ? (
    <ReadFailure onRetry={retry}>Could not check whether your account has a phone.</ReadFailure>
  ) : (
    <Reading>Checking your account…</Reading>
  );
}
