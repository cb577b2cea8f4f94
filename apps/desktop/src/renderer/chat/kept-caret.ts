import { useLayoutEffect } from "react";
import { messageBox } from "./keyboard-home.ts";

type Place = Pick<
  HTMLTextAreaElement,
  "selectionStart" | "selectionEnd" | "selectionDirection" | "scrollTop"
>;

const places = new WeakMap<object, Place>();

/**
 * Whoever comes back to a chat goes on in the message box where they were, also within a text. In one
 * that nobody has been in yet, that is its end.
 */
export function useKeptCaret(draft: object): void {
  useLayoutEffect(() => {
    const field = messageBox.current;
    if (!field) return;
    Object.assign(field, places.get(draft) ?? { selectionStart: field.value.length });
    return () => {
      const { selectionStart, selectionEnd, selectionDirection, scrollTop } = field;
      places.set(draft, { selectionStart, selectionEnd, selectionDirection, scrollTop });
    };
  }, [draft]);
}
