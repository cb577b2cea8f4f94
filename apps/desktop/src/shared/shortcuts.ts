/** The keyboard commands of the application, for its menu, its pages and the shortcut sheet. */

type Digit = 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8 | 9;

/** These act wherever the user is. */
type AppCommand = "settings" | "toggle-sidebar" | "shortcuts";

/** These go to the chat screen first. */
export type ChatCommand =
  | "new-chat"
  | "open-chat"
  | "next-tab"
  | "previous-tab"
  | `tab-${Digit}`
  | "focus-composer"
  | "stop-reply";

export type ShortcutCommand = AppCommand | ChatCommand;

export interface ShortcutChord {
  readonly key: string;
  readonly code: string;
  readonly shift?: true;
}

export interface Shortcut {
  readonly command: ShortcutCommand;
  readonly label: string;
  readonly group: "General" | "Chats" | "Message box";
  readonly menu?: "app" | "file" | "view" | "chat" | "help";
  /** The first one is shown in the menu. */
  readonly chords: readonly [ShortcutChord, ...ShortcutChord[]];
}

export const letter = (key: string): ShortcutChord => ({ key, code: `Key${key.toUpperCase()}` });
const tabs: readonly Digit[] = [1, 2, 3, 4, 5, 6, 7, 8, 9];

export const SHORTCUTS: readonly Shortcut[] = [
  {
    command: "settings",
    label: "Settings…",
    group: "General",
    menu: "app",
    chords: [{ key: ",", code: "Comma" }],
  },
  {
    command: "toggle-sidebar",
    label: "Show or hide the sidebar",
    group: "General",
    menu: "view",
    chords: [letter("b")],
  },
  {
    command: "shortcuts",
    label: "Keyboard shortcuts",
    group: "General",
    menu: "help",
    chords: [{ key: "/", code: "Slash" }],
  },
  {
    command: "new-chat",
    label: "New chat",
    group: "Chats",
    menu: "file",
    chords: [letter("n"), letter("t")],
  },
  {
    command: "open-chat",
    label: "Open chat…",
    group: "Chats",
    menu: "file",
    chords: [letter("o"), letter("k")],
  },
  {
    command: "next-tab",
    label: "Next chat tab",
    group: "Chats",
    menu: "chat",
    chords: [{ key: "]", code: "BracketRight", shift: true }],
  },
  {
    command: "previous-tab",
    label: "Previous chat tab",
    group: "Chats",
    menu: "chat",
    chords: [{ key: "[", code: "BracketLeft", shift: true }],
  },
  ...tabs.map(
    (n): Shortcut => ({
      command: `tab-${n}`,
      label: n === 9 ? "Go to the last chat tab" : `Go to chat tab ${n}`,
      group: "Chats",
      chords: [{ key: `${n}`, code: `Digit${n}` }],
    }),
  ),
  {
    command: "focus-composer",
    label: "Go to the message box",
    group: "Message box",
    menu: "chat",
    chords: [letter("l")],
  },
  {
    command: "stop-reply",
    label: "Stop the reply",
    group: "Message box",
    menu: "chat",
    chords: [{ key: ".", code: "Period" }],
  },
];
