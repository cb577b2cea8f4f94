import { SHORTCUTS, type ShortcutCommand } from "../../../shared/shortcuts.ts";
import { isChord } from "../../hands/is-chord.ts";
import { isComposing } from "../../hands/is-composing.ts";

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "code" | "keyCode" | "isComposing" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey"
>;

export function matchShortcut(press: KeyPress, mac: boolean): ShortcutCommand | undefined {
  if (isComposing(press) || press.altKey) return undefined;
  if (press.metaKey !== mac || press.ctrlKey === mac) return undefined;
  return SHORTCUTS.find(({ chords }) => chords.some((chord) => isChord(press, chord)))?.command;
}
