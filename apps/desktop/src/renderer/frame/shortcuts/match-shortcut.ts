import { SHORTCUTS, type ShortcutChord, type ShortcutCommand } from "../../../shared/shortcuts.ts";
import { isComposing } from "../../lib/is-composing.ts";

type KeyPress = Pick<
  KeyboardEvent,
  "key" | "code" | "keyCode" | "isComposing" | "metaKey" | "ctrlKey" | "altKey" | "shiftKey"
>;

export function matchShortcut(press: KeyPress, mac: boolean): ShortcutCommand | undefined {
  if (isComposing(press) || press.altKey) return undefined;
  if (press.metaKey !== mac || press.ctrlKey === mac) return undefined;
  return SHORTCUTS.find(({ chords }) => chords.some((chord) => matches(press, chord)))?.command;
}

function matches(press: KeyPress, chord: ShortcutChord): boolean {
  if (press.shiftKey !== (chord.shift ?? false)) return false;
  // A Latin key counts by what it types, wherever it sits. Shift changes what is typed, and other
  // alphabets type none of our letters: there the key's place counts.
  const byPlace = chord.shift || press.key.length !== 1 || press.key > "~";
  return byPlace ? press.code === chord.code : press.key.toLowerCase() === chord.key;
}
