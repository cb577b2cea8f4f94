import { app, Menu, type MenuItemConstructorOptions } from "electron";
import {
  SHORTCUTS,
  type Shortcut,
  type ShortcutChord,
  type ShortcutCommand,
} from "../../shared/shortcuts.ts";
import { APP_NAME } from "../launch/app-title.ts";

const COMPANION_MENU_ITEM_ID = "companion-visible";

/** The keys of these items work in every window, also while its menu bar is hidden. */
const VIEW_ITEMS: MenuItemConstructorOptions[] = [
  { role: "reload" },
  { role: "forceReload" },
  { role: "toggleDevTools" },
  { type: "separator" },
  { role: "resetZoom" },
  { role: "zoomIn" },
  // The same key without Shift, as in a browser.
  { role: "zoomIn", accelerator: "CommandOrControl+=", visible: false },
  { role: "zoomOut" },
  { type: "separator" },
  { role: "togglefullscreen" },
];

/** Only macOS has a menu for the whole application. */
export function installAppMenu(
  platform: NodeJS.Platform,
  onCompanionToggle: (visible: boolean) => void,
  onShortcut: (command: ShortcutCommand) => void,
  quitWithHq: () => void,
): void {
  // Where the desktop shows no tray icons, or the user has hidden them, nothing else stops the HQ.
  const stopHqItem: MenuItemConstructorOptions = { label: "Quit and stop HQ…", click: quitWithHq };
  if (platform !== "darwin") {
    const items: MenuItemConstructorOptions[] = [
      { label: "File", submenu: [{ role: "quit" }, stopHqItem] },
      { label: "View", submenu: VIEW_ITEMS },
    ];
    Menu.setApplicationMenu(Menu.buildFromTemplate(items));
    return;
  }
  const items = appMenuTemplate(onCompanionToggle, onShortcut, stopHqItem);
  Menu.setApplicationMenu(Menu.buildFromTemplate(items));
  app.setAboutPanelOptions({ applicationName: APP_NAME });
}

export function setCompanionMenuChecked(menu: Menu | null, visible: boolean): void {
  const item = menu?.getMenuItemById(COMPANION_MENU_ITEM_ID);
  if (item) item.checked = visible;
}

function appMenuTemplate(
  onCompanionToggle: (visible: boolean) => void,
  onShortcut: (command: ShortcutCommand) => void,
  stopHqItem: MenuItemConstructorOptions,
): MenuItemConstructorOptions[] {
  const shortcuts = (menu: Shortcut["menu"], group?: Shortcut["group"]) =>
    SHORTCUTS.filter((each) => each.menu === menu && (!group || each.group === group)).map(
      ({ command, label, chords }): MenuItemConstructorOptions => ({
        label,
        accelerator: chordAccelerator(chords[0]),
        // The page gets the key press and runs the command itself.
        registerAccelerator: false,
        click: () => onShortcut(command),
      }),
    );
  const separator: MenuItemConstructorOptions = { type: "separator" };

  return [
    {
      label: APP_NAME,
      submenu: [
        { role: "about", label: `About ${APP_NAME}` },
        separator,
        ...shortcuts("app"),
        separator,
        { role: "services" },
        separator,
        { role: "hide", label: `Hide ${APP_NAME}` },
        { role: "hideOthers" },
        { role: "unhide" },
        separator,
        { role: "quit", label: `Quit ${APP_NAME}` },
        stopHqItem,
      ],
    },
    { label: "File", submenu: [...shortcuts("file"), separator, { role: "close" }] },
    { role: "editMenu" },
    {
      label: "View",
      submenu: [
        ...VIEW_ITEMS,
        separator,
        ...shortcuts("view"),
        {
          id: COMPANION_MENU_ITEM_ID,
          type: "checkbox",
          label: "Show desktop companion",
          click: ({ checked }) => onCompanionToggle(checked),
        },
      ],
    },
    {
      label: "Chat",
      submenu: [...shortcuts("chat", "Message box"), separator, ...shortcuts("chat", "Chats")],
    },
    { role: "windowMenu" },
    { role: "help", submenu: shortcuts("help") },
  ];
}

const chordAccelerator = (chord: ShortcutChord): string =>
  ["CommandOrControl", ...(chord.shift ? ["Shift"] : []), chord.key.toUpperCase()].join("+");
