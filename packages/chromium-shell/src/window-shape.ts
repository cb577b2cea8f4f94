import { PNG } from "pngjs";
import type { PageTarget } from "./chromium/pages.ts";
import type { Rectangle } from "./x11/desktop-window.ts";

/** Below this a pixel counts as empty. */
const LEAST_ALPHA = 64;

/**
 * Makes a window transparent: Chromium paints one only opaque, so the window is cut to the shape of
 * what its page draws. The browser sends a picture whenever the page has changed.
 */
export async function cutToContent({ session, window }: PageTarget) {
  session.on("Page.screencastFrame", ({ data, sessionId }) => {
    session.send("Page.screencastFrameAck", { sessionId }).catch(() => {});
    window.setShape(opaqueRows(PNG.sync.read(Buffer.from(data, "base64"))));
  });
  const color = { r: 0, g: 0, b: 0, a: 0 };
  await session.send("Emulation.setDefaultBackgroundColorOverride", { color });
  await session.send("Page.startScreencast", { format: "png" });
}

/** The drawn parts of a picture, as stretches one pixel high. */
function opaqueRows({ width, height, data }: Pick<PNG, "width" | "height" | "data">) {
  const rows: Rectangle[] = [];
  for (let y = 0; y < height; y += 1) {
    let start = -1;
    for (let x = 0; x <= width; x += 1) {
      const drawn = x < width && (data[(y * width + x) * 4 + 3] ?? 0) >= LEAST_ALPHA;
      if (drawn && start < 0) start = x;
      if (drawn || start < 0) continue;
      rows.push({ x: start, y, width: x - start, height: 1 });
      start = -1;
    }
  }
  return rows;
}
