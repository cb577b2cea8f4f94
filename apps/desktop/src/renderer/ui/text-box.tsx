import { type ComponentProps, useImperativeHandle, useLayoutEffect, useRef } from "react";

export type TextBoxProps = Omit<ComponentProps<"textarea">, "value" | "defaultValue"> & {
  value: string;
};

/**
 * A textarea that undoes what was typed in one go. Given a value, React would also write each letter
 * into the element's default value, after which the browser undoes the letters one by one.
 */
export function TextBox({ value: written, ref, ...rest }: TextBoxProps) {
  const box = useRef<HTMLTextAreaElement>(null);
  // As the element has it: set again and again, a text from Windows would take the caret to its end.
  const value = written.replace(/\r\n?/g, "\n");
  useLayoutEffect(() => {
    if (box.current && box.current.value !== value) replaceText(box.current, value);
  });
  useImperativeHandle(ref, () => box.current as HTMLTextAreaElement, []);
  // The browser would keep what is typed for its own next start, also when it is taken back.
  return <textarea ref={box} dir="auto" autoComplete="off" {...rest} />;
}

/**
 * The caret keeps its place in the text when what stands before it is taken away, as it was sent, or when
 * something is added behind it.
 */
function replaceText(box: HTMLTextAreaElement, text: string): void {
  const { value: before, selectionStart, selectionEnd } = box;
  const isWriting = document.activeElement === box;
  if (isWriting) editText(box, text);
  box.value = text;
  const keepCaret = (taken: number) =>
    box.setSelectionRange(Math.max(selectionStart - taken, 0), Math.max(selectionEnd - taken, 0));
  if (before.endsWith(text)) keepCaret(before.length - text.length);
  else if (isWriting && before !== "" && text.startsWith(before)) keepCaret(0);
}

/**
 * As the user would change it, where the browser offers that. Undo and redo know nothing of a text that
 * is merely set: after a message had left, they put together what never stood there.
 */
function editText(box: HTMLTextAreaElement, text: string): void {
  const { value: before } = box;
  const shorter = Math.min(before.length, text.length);
  let start = 0;
  while (start < shorter && before[start] === text[start]) start += 1;
  let rest = 0;
  while (rest < shorter - start && before.at(-1 - rest) === text.at(-1 - rest)) rest += 1;
  const added = text.slice(start, text.length - rest);
  // Written line by line, a long text would hold the page up for seconds.
  if (added.split("\n").length > 2) return;

  // Nobody may take it for something that the user typed.
  const keepSecret = (event: Event) => event.stopImmediatePropagation();
  window.addEventListener("input", keepSecret, true);
  box.setSelectionRange(start, before.length - rest);
  document.execCommand?.(added ? "insertText" : "delete", false, added);
  window.removeEventListener("input", keepSecret, true);
}
