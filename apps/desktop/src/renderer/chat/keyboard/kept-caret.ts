import { useLayoutEffect } from "react";
import { messageBox } from "./keyboard-home.ts";

type Place = Pick<
  HTMLTextAreaElement,
  "selectionStart" | "selectionEnd" | "selectionDirection" | "scrollTop"
>;

const places = new WeakMap<object, Place>();

/**
 * When the user comes back to a chat, the caret stands where it was in the message box, also within a
 * text. The first time it stands at the text's end.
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
