import { letter, type ShortcutChord } from "../../shared/shortcuts.ts";

type KeyPress = Pick<KeyboardEvent, "key" | "code" | "shiftKey">;

/**
 * Whether someone presses these keys, apart from Ctrl or Command. A key counts by what it types,
 * wherever it sits, and by its place where the keyboard types something else there.
 */
export function isChord({ key, code, shiftKey }: KeyPress, chord: ShortcutChord): boolean {
  const { shift = false } = chord;
  const isLatin = key.length === 1 && key <= "~";
  if (/[a-z]/.test(chord.key)) {
    // Where others have a W, a Hebrew keyboard has an apostrophe.
    const countsByKey = isLatin && key !== "'";
    return (
      shiftKey === shift && (countsByKey ? key.toLowerCase() === chord.key : code === chord.code)
    );
  }
  // Many keyboards type a slash or a full stop only with Shift.
  if (!shift && key === chord.key) return true;
  // A French keyboard types no digits without Shift, but signs that mean nothing here.
  const countsByPlace = shift || !isLatin || /\d/.test(chord.key);
  return shiftKey === shift && countsByPlace && code === chord.code;
}

/** Whether the browser selects all that is there: in a field, only what is written in it. */
export const selectsPage = (press: KeyboardEvent): boolean =>
  (press.ctrlKey || press.metaKey) &&
  isChord(press, letter("a")) &&
  !(press.target as Element).matches("input, textarea");
