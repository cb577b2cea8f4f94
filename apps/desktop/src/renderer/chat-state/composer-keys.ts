/** What a key does in the message box; `meta` stands for Cmd or Ctrl. */
export function composerKeyAction(
  key: string,
  shift: boolean,
  meta: boolean,
  returnKeySends: boolean,
): "send" | "newline" | "focus" {
  if (key === "Tab") return shift ? "newline" : "focus";
  if (key !== "Enter") return "focus";
  if (meta) return "send";
  return shift || !returnKeySends ? "newline" : "send";
}

/** Replaces the selected text by a line break. */
export function insertNewlineAtSelection(
  text: string,
  selectionStart: number,
  selectionEnd: number,
): { value: string; caret: number } {
  const within = (bound: number) =>
    Number.isFinite(bound) ? Math.min(Math.max(bound, 0), text.length) : text.length;
  const bounds = [within(selectionStart), within(selectionEnd)];
  const start = Math.min(...bounds);
  return { value: `${text.slice(0, start)}\n${text.slice(Math.max(...bounds))}`, caret: start + 1 };
}
