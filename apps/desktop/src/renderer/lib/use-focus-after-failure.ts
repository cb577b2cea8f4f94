import { type RefObject, useEffect, useRef } from "react";
import type { AccountSignIn } from "./use-account-flow.ts";

/** A field loses the focus while its answer is awaited. After a failure it is the user's turn. */
export function useFocusAfterFailure({
  error,
  busy,
}: Pick<AccountSignIn, "error" | "busy">): RefObject<HTMLInputElement | null> {
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (error && !busy) field.current?.focus();
  }, [error, busy]);
  return field;
}
