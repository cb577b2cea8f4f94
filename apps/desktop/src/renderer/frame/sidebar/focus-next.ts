import { type RefObject, useEffect, useRef } from "react";
import { createHqStore } from "../../lib/hq-store.ts";

/** The row that takes the focus as soon as it is drawn, by its agent's id or its chat's key. */
const useFocusNext = createHqStore<{ readonly row: string | null }>(() => ({ row: null }));

/** For what goes away under the keyboard: the focus stays in its place. */
export const focusNext = (row: string): void => useFocusNext.setState({ row });

export function useFocusWhenAsked(row: string): RefObject<HTMLButtonElement | null> {
  const button = useRef<HTMLButtonElement>(null);
  const isAsked = useFocusNext((next) => next.row === row);
  useEffect(() => {
    if (!isAsked) return;
    button.current?.focus();
    useFocusNext.setState({ row: null });
  }, [isAsked]);
  return button;
}
