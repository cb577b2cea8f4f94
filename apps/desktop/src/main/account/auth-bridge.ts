import { readFileSync } from "node:fs";
import { join } from "node:path";
import { type ClerkBridge, createClerkBridge } from "@clerk/electron";
import { type App, protocol } from "electron";
import { RENDERER_CHANNEL, validatePackagedRendererChannel } from "../launch/build-identity.ts";
import { registerRendererScheme } from "../window/page-scheme.ts";
import { type AccountTokenStorage, openTokenStorage } from "./token-storage.ts";

export type AccountBridge = ClerkBridge & Pick<AccountTokenStorage, "keychainOpened" | "readAhead">;

/**
 * Starts the account SDK's side of the main process, which also makes the pages' scheme a
 * privileged one. That must happen before the application is ready.
 */
export function createDesktopClerkBridge(app: App): AccountBridge {
  if (app.isPackaged) {
    const manifest = readFileSync(join(app.getAppPath(), "package.json"), "utf8");
    validatePackagedRendererChannel(JSON.parse(manifest));
  }
  const { scheme, host } = RENDERER_CHANNEL;
  try {
    const storage = openTokenStorage(app.getPath("userData"));
    const bridge = createClerkBridge({
      storage,
      // The browser then keeps the pages' scripts compiled for the next start.
      renderer: { scheme, host, privileges: { codeCache: true } },
      manageSingleInstanceLock: false,
      userAgent: `Orvanta/${app.getVersion()}`,
    });
    // The SDK has named the program alone, which from the sources is a bare Electron.
    if (process.platform === "win32" && !app.isPackaged) {
      app.setAsDefaultProtocolClient(scheme, process.execPath, [app.getAppPath()]);
    }
    return { ...bridge, keychainOpened: storage.keychainOpened, readAhead: storage.readAhead };
  } catch (error) {
    console.error("[km] Clerk bridge failed to start:", error);
    try {
      registerRendererScheme(protocol, scheme);
    } catch (cause) {
      console.error("[km] could not register the renderer scheme:", cause);
    }
    return {
      cleanup: () => undefined,
      isPrimaryInstance: true,
      keychainOpened: async () => false,
      readAhead: async () => undefined,
    };
  }
}
