/** What a page's preload script tells the main process. `args` and `value` are wire texts. */
export type FromPage =
  | { type: "send"; channel: string; args: string }
  | { type: "invoke"; id: number; channel: string; args: string }
  /** The page asks for a new window. */
  | { type: "open"; url: string }
  /** The page follows an address that only another program can open. */
  | { type: "leave"; url: string }
  /** A key was pressed that belongs to an item of the menu, if the menu has it. */
  | { type: "menuKey"; role: "quit" | "togglefullscreen" };

/** What the main process tells a page's preload script. */
export type ToPage =
  | { type: "event"; channel: string; args: string }
  | { type: "answer"; id: number; value: string }
  | { type: "failure"; id: number; message: string };
