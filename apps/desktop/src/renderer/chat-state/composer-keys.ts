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
