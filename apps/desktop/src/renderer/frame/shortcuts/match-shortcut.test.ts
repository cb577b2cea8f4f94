import { expect, test } from "vitest";
import { matchShortcut } from "./match-shortcut.ts";

const press = (keys: string, more: Partial<KeyboardEvent> = {}) => {
  const parts = keys.split("+");
  const key = parts.pop() ?? "";
  return {
    key,
    code: /[a-z]/.test(key) ? `Key${key.toUpperCase()}` : "",
    keyCode: 0,
    isComposing: false,
    metaKey: parts.includes("Cmd"),
    ctrlKey: parts.includes("Ctrl"),
    altKey: parts.includes("Alt"),
    shiftKey: parts.includes("Shift"),
    ...more,
  };
};

test.each([
  ["Cmd+b", "toggle-sidebar", undefined],
  ["Ctrl+b", undefined, "toggle-sidebar"],
  ["Ctrl+Cmd+b", undefined, undefined],
  ["Cmd+Shift+b", undefined, undefined],
  ["Cmd+Alt+n", undefined, undefined],
  ["Cmd+t", "new-chat", undefined],
  ["Cmd+9", "tab-9", undefined],
  ["Cmd+0", undefined, undefined],
  ["b", undefined, undefined],
])("%s means %s on a Mac and %s elsewhere", (keys, onMac, elsewhere) => {
  expect(matchShortcut(press(keys), true)).toBe(onMac);
  expect(matchShortcut(press(keys), false)).toBe(elsewhere);
});

test.each([
  ["a Latin key counts by what it types", press("Cmd+b", { code: "KeyN" }), "toggle-sidebar"],
  ["a Cyrillic key counts by its place", press("Cmd+и", { code: "KeyB" }), "toggle-sidebar"],
  ["so does a key with Shift", press("Cmd+Shift+}", { code: "BracketRight" }), "next-tab"],
  ["so does a French digit", press("Cmd+&", { code: "Digit1" }), "tab-1"],
  ["a German slash takes Shift", press("Cmd+Shift+/", { code: "Digit7" }), "shortcuts"],
  ["and so does a French full stop", press("Cmd+Shift+.", { code: "Comma" }), "stop-reply"],
  ["what a German types at its place means nothing", press("Cmd+-", { code: "Slash" }), undefined],
  ["an input method keeps its keys", press("Cmd+b", { isComposing: true }), undefined],
  ["also where only the key code says so", press("Cmd+b", { keyCode: 229 }), undefined],
])("%s", (_, keyPress, command) => {
  expect(matchShortcut(keyPress, true)).toBe(command);
});
