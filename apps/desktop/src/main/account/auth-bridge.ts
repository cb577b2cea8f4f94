import { existsSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { type ClerkBridge, createClerkBridge } from "@clerk/electron";
import { storage } from "@clerk/electron/storage";
import { type App, protocol } from "electron";
import { parseJson } from "../../shared/json.ts";
import { isRecord } from "../../shared/records.ts";
import { RENDERER_CHANNEL, validatePackagedRendererChannel } from "../launch/build-identity.ts";
import { registerRendererScheme } from "../window/page-scheme.ts";

const TOKEN_FILE = "clerk-tokens";

/**
 * Starts the account SDK's side of the main process, which also makes the pages' scheme a
 * privileged one. That must happen before the application is ready.
 */
export function createDesktopClerkBridge(app: App): ClerkBridge {
  if (app.isPackaged) {
    const manifest = readFileSync(join(app.getAppPath(), "package.json"), "utf8");
    validatePackagedRendererChannel(JSON.parse(manifest));
  }
  const { scheme, host } = RENDERER_CHANNEL;
  try {
    setDamagedTokensAside(join(app.getPath("userData"), `${TOKEN_FILE}.json`));
    return createClerkBridge({
      storage: storage({ name: TOKEN_FILE }),
      renderer: { scheme, host },
      manageSingleInstanceLock: false,
      userAgent: `Orvanta/${app.getVersion()}`,
    });
  } catch (error) {
    console.error("[km] Clerk bridge failed to start:", error);
    try {
      registerRendererScheme(protocol, scheme);
    } catch (cause) {
      console.error("[km] could not register the renderer scheme:", cause);
    }
    return { cleanup: () => undefined, isPrimaryInstance: true };
  }
}

/** The SDK's storage fails on such a file at every start, and nobody could ever sign in again. */
function setDamagedTokensAside(path: string): void {
  if (!existsSync(path) || isRecord(parseJson(readFileSync(path, "utf8")))) return;
  const kept = `${path}.${Date.now()}.bak`;
  renameSync(path, kept);
  console.warn(`[km] ${TOKEN_FILE}.json does not parse; kept it as ${kept}`);
}
