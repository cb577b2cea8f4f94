import { type RefObject, useEffect, useRef } from "react";

/** A field loses the focus while its answer is awaited. After a failure it is the user's turn. */
export function useFocusAfterFailure(state: {
  readonly error: string | null;
  readonly busy: boolean;
}): RefObject<HTMLInputElement | null> {
  const { error, busy } = state;
  const field = useRef<HTMLInputElement>(null);
  useEffect(() => {
    if (error && !busy) field.current?.focus();
  }, [error, busy]);
  return field;
}
