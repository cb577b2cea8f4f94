import { existsSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { type ClerkBridge, createClerkBridge, type TokenStorage } from "@clerk/electron";
import { type App, protocol } from "electron";
import { parseJson } from "../../shared/json.ts";
import { isRecord } from "../../shared/records.ts";
import { RENDERER_CHANNEL, validatePackagedRendererChannel } from "../launch/build-identity.ts";
import { inBackground } from "../lib/in-background.ts";
import { registerRendererScheme } from "../window/page-scheme.ts";

const TOKEN_FILE = "clerk-tokens";
/** The SDK's name for the only one that its page stores. */
const TOKEN_KEY = "__clerk_client_jwt";

export interface AccountBridge extends ClerkBridge {
  /**
   * Stores what a locked keychain has not taken, if anybody was signed in since the start. Otherwise
   * true when there is an earlier sign-in that it kept back.
   */
  readonly keychainOpened: (wasSignedIn: boolean) => Promise<boolean>;
}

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
    const tokenFile = join(app.getPath("userData"), `${TOKEN_FILE}.json`);
    setDamagedTokensAside(tokenFile);
    const storage = lateStorage();
    // The page will ask for the stored token first of all; its key is fetched while it loads.
    app.once("browser-window-created", () =>
      inBackground(storage.getItem(TOKEN_KEY), "[km] could not read the account's token ahead:"),
    );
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
    return { ...bridge, keychainOpened: storage.keychainOpened };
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
    };
  }
}

/** The SDK's storage takes a while to load, which the first window needn't wait for. */
function lateStorage() {
  const open = async () => (await import("@clerk/electron/storage")).storage({ name: TOKEN_FILE });
  let loading: Promise<TokenStorage> | undefined;
  const loaded = () => {
    loading ??= open();
    return loading;
  };
  /** The page's last one. What a locked keychain doesn't take, the storage keeps for this run only. */
  let newest: string | undefined;

  const storage = {
    getItem: async (key) => (await loaded()).getItem(key),
    async setItem(key, value) {
      newest = value;
      await (await loaded()).setItem(key, value);
    },
    removeItem: async (key) => (await loaded()).removeItem(key),
  } satisfies TokenStorage;
  return {
    ...storage,
    async keychainOpened(wasSignedIn: boolean): Promise<boolean> {
      if (newest === undefined) return false;
      const anew = await open();
      const stored = await anew.getItem(TOKEN_KEY);
      if (newest === stored) return false;
      if (wasSignedIn) await storage.setItem(TOKEN_KEY, newest);
      if (wasSignedIn || !stored) return false;
      newest = stored;
      loading = Promise.resolve(anew);
      return true;
    },
  };
}

/** The SDK's storage fails on such a file at every start, and nobody could ever sign in again. */
function setDamagedTokensAside(path: string): void {
  if (!existsSync(path) || isRecord(parseJson(readFileSync(path, "utf8")))) return;
  const kept = `${path}.${Date.now()}.bak`;
  renameSync(path, kept);
  console.warn(`[km] ${TOKEN_FILE}.json does not parse; kept it as ${kept}`);
}
