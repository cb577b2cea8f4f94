import type { Protocol } from "devtools-protocol";
import type { Display } from "electron";

type KnownDisplay = Pick<
  Display,
  "bounds" | "id" | "scaleFactor" | "size" | "workArea" | "workAreaSize"
>;

export type KnownScreen = Omit<
  Protocol.Emulation.ScreenInfo,
  "colorDepth" | "isExtended" | "isInternal" | "label" | "orientation"
>;

let displays: KnownDisplay[] = [];

/** The displays as the last opened window found them. */
export const screen = {
  getAllDisplays: () => displays,
  getPrimaryDisplay() {
    const [primary] = displays;
    if (!primary) throw new Error("The displays are known once the application is ready");
    return primary;
  },
};

export function updateDisplays(infos: KnownScreen[]) {
  const primaryFirst = infos.toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary));
  displays = primaryFirst.map((info) => {
    const { left: x, top: y, width, height, availWidth, availHeight } = info;
    return {
      id: Number(info.id),
      scaleFactor: info.devicePixelRatio,
      bounds: { x, y, width, height },
      size: { width, height },
      workArea: { x: info.availLeft, y: info.availTop, width: availWidth, height: availHeight },
      workAreaSize: { width: availWidth, height: availHeight },
    };
  });
}
