import { connectToDisplay } from "../../../../packages/chromium-shell/src/x11/connection.ts";
import { isBuildOutdated } from "../../../../tools/lib/build.ts";
import { startVirtualDisplay } from "../../../../tools/system/display.ts";

const WIDTH = 1600;
const WARP_POINTER = 41;

/**
 * Gives the flows a screen of their own: on a developer's desktop a followed link would open the
 * browser. Runs once, before them all.
 */
export default async function setUp(): Promise<() => void> {
  if (isBuildOutdated()) {
    console.warn("The flows test the last build, and sources have changed since: `npm run build`.");
  }
  const display = await startVirtualDisplay(`${WIDTH}x1000`);
  Object.assign(process.env, display.env);
  // In the middle of the screen, where it is at first, a page would hear it move in the middle of a
  // click or a hover, whenever the window of another flow opens or closes above.
  const { send, root } = await connectToDisplay(display.env.DISPLAY);
  send(WARP_POINTER, 0, 0, root, 0, 0, WIDTH - 1);
  return display.stop;
}
