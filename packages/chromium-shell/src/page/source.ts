import { readFileSync } from "node:fs";
import { menuRoles } from "../menu.ts";
import { dropBrowserHabits, keysWithoutRole } from "./browser-habits.ts";
import { createBridgeEnd, openPageEnd } from "./context-bridge.ts";
import { followDragRegions } from "./drag-region.ts";
import { replaceWindowOpen, watchLinks } from "./links.ts";
import { createPieces } from "./pieces.ts";
import { type PreloadSettings, runPreload } from "./preload.ts";
import { createWire } from "./wire.ts";

/** The text that sets up the preload script's world of every new document, and runs the script there. */
export function preloadSource(settings: PreloadSettings, path: string | undefined) {
  const script = path === undefined ? "" : readFileSync(path, "utf8");
  return inMainFrame(`
    (${runPreload})(
      {
        createPieces: ${createPieces},
        createWire: ${createWire},
        createBridgeEnd: ${createBridgeEnd},
        watchLinks: ${watchLinks},
      },
      ${JSON.stringify(settings)},
      function (require, process, module, exports) { ${script}\n },
    );
    (${dropBrowserHabits})(${JSON.stringify(keysWithoutRole(menuRoles()))});
    (${followDragRegions})();`);
}

/** The text that prepares the page's own world before any script of the page runs. */
export const pageSource = ({ greeting, opening }: PreloadSettings) =>
  inMainFrame(`
    (${openPageEnd})(${createBridgeEnd}, ${JSON.stringify(greeting)});
    (${replaceWindowOpen})(${JSON.stringify(opening)});`);

const inMainFrame = (source: string) => `if (window === window.top) {${source}}`;
