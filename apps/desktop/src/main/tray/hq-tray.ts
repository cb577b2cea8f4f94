import { isDeepStrictEqual } from "node:util";
import { Menu, nativeTheme, Tray } from "electron";
import { quietDelay, quietTimeout } from "../lib/timers.ts";
import { resolveTrayAssets } from "./tray-icons.ts";
import {
  buildTrayMenuTemplate,
  type TrayActions,
  type TrayState,
  trayTooltip,
} from "./tray-menu.ts";

const PULSE_PASSES = 3;
const PULSE_FRAME_MS = 1100 / 3;
/** How long after the menu has closed macOS may tell which item was clicked. */
const CLICK_MS = 200;

/** On Windows the bar has a theme of its own, and on GNOME and Unity it is dark in either theme. */
function isBarDark(): boolean {
  if (process.platform === "win32") return nativeTheme.shouldUseDarkColorsForSystemIntegratedUI;
  const isAlwaysDark = /GNOME|Unity/.test(process.env.XDG_CURRENT_DESKTOP ?? "");
  return isAlwaysDark || nativeTheme.shouldUseDarkColors;
}

export type HqTray = ReturnType<typeof createHqTray>;

export function createHqTray(deps: {
  iconFolder: string;
  state: () => TrayState;
  actions: TrayActions;
  onMenuOpen: () => void;
}) {
  const { state, actions } = deps;
  const isMac = process.platform === "darwin";
  const loadIcons = () => resolveTrayAssets(deps.iconFolder, { light: !isMac && isBarDark() });
  let icons = loadIcons();
  const tray = new Tray(icons.base);
  const followTheme = () => {
    icons = loadIcons();
    tray.setImage(icons.base);
  };
  nativeTheme.on("updated", followTheme);
  const destroyed = new AbortController();
  let pulsing = false;
  let isMenuOpen = false;
  let shown: TrayState | undefined;

  const refresh = () => {
    if (destroyed.signal.aborted || isMenuOpen) return;
    const current = state();
    // Each look at the menu asks for news, and on Linux a new menu would take the place of the open one.
    if (isDeepStrictEqual(current, shown)) return;
    shown = current;
    tray.setToolTip(trayTooltip(current));
    const menu = Menu.buildFromTemplate(buildTrayMenuTemplate(current, actions));
    menu.on("menu-will-show", deps.onMenuOpen);
    if (isMac) keepWhileOpen(menu);
    tray.setContextMenu(menu);
  };

  /** On macOS the items of an open menu do nothing once another one has taken its place. */
  const keepWhileOpen = (menu: Menu) => {
    let stayOpen = () => {};
    menu.on("menu-will-show", () => {
      stayOpen();
      isMenuOpen = true;
    });
    menu.on("menu-will-close", () => {
      stayOpen = quietTimeout(() => {
        isMenuOpen = false;
        refresh();
      }, CLICK_MS);
    });
  };

  // On macOS a click opens the menu.
  if (!isMac) tray.on("click", actions.open);
  refresh();

  return {
    refresh,
    /** Draws the eye to the icon; a wave runs through it three times, then it answers. */
    async pulse() {
      if (pulsing || destroyed.signal.aborted) return;
      pulsing = true;
      for (const frame of Array(PULSE_PASSES).fill(icons.pulse).flat()) {
        if (destroyed.signal.aborted) break;
        tray.setImage(frame);
        await quietDelay(PULSE_FRAME_MS, destroyed.signal);
      }
      if (!destroyed.signal.aborted) tray.setImage(icons.base);
      pulsing = false;
    },
    destroy() {
      if (destroyed.signal.aborted) return;
      destroyed.abort();
      nativeTheme.off("updated", followTheme);
      tray.destroy();
    },
  };
}
