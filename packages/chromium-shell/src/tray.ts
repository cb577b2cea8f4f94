import { EventEmitter } from "node:events";
import type { Tray as ElectronTray } from "electron";
import { isOnDesktop } from "./desktop.ts";
import type { Menu } from "./menu.ts";
import { type NativeImage, nativeImage } from "./native-image.ts";

/**
 * Every icon that has not been destroyed. The control socket shows them. No desktop bar does, so there
 * the application has to do without: a window that it hid could not be brought back.
 */
export const trays = new Set<Tray>();

export class Tray extends EventEmitter implements Pick<ElectronTray, "destroy" | "setToolTip"> {
  image: NativeImage;
  toolTip = "";
  menu: Menu | null = null;

  constructor(image: NativeImage | string) {
    super();
    if (isOnDesktop()) throw new Error("On Chromium no desktop bar shows an icon");
    this.image = load(image);
    trays.add(this);
  }

  setImage(image: NativeImage | string) {
    this.image = load(image);
  }

  setToolTip(toolTip: string) {
    this.toolTip = toolTip;
  }

  setContextMenu(menu: Menu | null) {
    this.menu = menu;
  }

  destroy() {
    trays.delete(this);
  }
}

const load = (image: NativeImage | string) =>
  typeof image === "string" ? nativeImage.createFromPath(image) : image;
