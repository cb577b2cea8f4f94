import { SHORTCUTS, type Shortcut, type ShortcutChord } from "../../../shared/shortcuts.ts";

type Group = Shortcut["group"];

interface SheetRow {
  readonly label: string;
  /** Either of them does it. */
  readonly keys: readonly string[];
}

const GROUP_NAMES: readonly Group[] = ["General", "Chats", "Message box"];

/** Keys that the screens handle themselves. */
const OTHER_ROWS: readonly (SheetRow & { readonly group: Group })[] = [
  { group: "General", label: "Go to Needs you", keys: ["⌘J"] },
  { group: "Chats", label: "Go to chat tab 1 to 8, or the last tab", keys: ["⌘1 … ⌘9"] },
  { group: "Chats", label: "Previous or next chat tab", keys: ["⌥⌘←", "⌥⌘→"] },
  { group: "Chats", label: "Close the chat tab", keys: ["⌘W"] },
  { group: "Chats", label: "Archive the chat", keys: ["⇧⌘A"] },
  { group: "Message box", label: "Send and choose steer or follow up", keys: ["⇧⌘Return"] },
];

/** The rows of the shortcut sheet. */
export const GROUPS = GROUP_NAMES.map((name) => ({
  name,
  rows: [
    ...SHORTCUTS.filter(({ group, menu }) => group === name && menu).map(
      ({ label, chords }): SheetRow => ({
        label: label.replace(/…$/, ""),
        keys: chords.map(chordLabel),
      }),
    ),
    ...OTHER_ROWS.filter(({ group }) => group === name),
  ],
}));

function chordLabel({ key, shift }: ShortcutChord): string {
  return `${shift ? "⇧" : ""}⌘${key.toUpperCase()}`;
}
