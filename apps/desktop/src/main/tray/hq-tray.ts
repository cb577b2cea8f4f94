import { Menu, Tray } from "electron";
import { quietDelay } from "../lib/timers.ts";
import type { TrayIcons } from "./tray-icons.ts";
import {
  buildTrayMenuTemplate,
  type TrayActions,
  type TrayState,
  trayTooltip,
} from "./tray-menu.ts";

const PULSE_RINGS = 3;
const PULSE_FRAME_MS = 1100 / 3;

export interface HqTray {
  refresh(): void;
  /** Draws the eye to the icon; answers when the rings have passed. */
  pulse(): Promise<void>;
  destroy(): void;
}

export function createHqTray(deps: {
  icons: TrayIcons;
  state: () => TrayState;
  actions: TrayActions;
  onClick?: (() => void) | undefined;
  onMenuOpen: () => void;
}): HqTray {
  const { icons, state, actions } = deps;
  const tray = new Tray(icons.base);
  const destroyed = new AbortController();
  let pulsing = false;

  const refresh = () => {
    if (destroyed.signal.aborted) return;
    const current = state();
    tray.setToolTip(trayTooltip(current));
    const menu = Menu.buildFromTemplate(buildTrayMenuTemplate(current, actions));
    menu.on("menu-will-show", deps.onMenuOpen);
    tray.setContextMenu(menu);
  };

  if (deps.onClick) tray.on("click", deps.onClick);
  refresh();

  return {
    refresh,
    async pulse() {
      if (pulsing || destroyed.signal.aborted) return;
      pulsing = true;
      for (const frame of Array(PULSE_RINGS).fill(icons.pulse).flat()) {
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
      tray.destroy();
    },
  };
}
