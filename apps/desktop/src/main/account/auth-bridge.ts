import { existsSync, readFileSync, renameSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { type ClerkBridge, createClerkBridge, type TokenStorage } from "@clerk/electron";
import { type App, protocol } from "electron";
import { parseJson } from "../../shared/json.ts";
import { isRecord } from "../../shared/records.ts";
import { RENDERER_CHANNEL, validatePackagedRendererChannel } from "../launch/build-identity.ts";
import { unlessMissing } from "../lib/file-errors.ts";
import { inBackground } from "../lib/in-background.ts";
import { registerRendererScheme } from "../window/page-scheme.ts";

const TOKEN_FILE = "clerk-tokens";

export interface AccountBridge extends ClerkBridge {
  /**
   * Keeps a sign-in that a locked keychain has not taken. True when someone who isn't signed in has an
   * earlier one that it kept back.
   */
  readonly keychainOpened: (isSignedIn: boolean) => Promise<boolean>;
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
    app.once("browser-window-created", () =>
      inBackground(storage.readAhead(tokenFile), "[km] could not read the account's tokens ahead:"),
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
  let isKeptBack = false;
  /** What came in this run: a locked keychain has taken none of it. */
  const fresh = new Map<string, string>();
  let loading: Promise<TokenStorage> | undefined;
  const loaded = () => {
    loading ??= import("@clerk/electron/storage").then(({ storage }) =>
      storage({ name: TOKEN_FILE }),
    );
    return loading;
  };
  const storage: TokenStorage = {
    getItem: async (key) => (await loaded()).getItem(key),
    async setItem(key, value) {
      fresh.set(key, value);
      await (await loaded()).setItem(key, value);
    },
    removeItem: async (key) => (await loaded()).removeItem(key),
  };
  return {
    ...storage,
    /** The page will ask for the stored tokens first of all; their key is fetched while it loads. */
    async readAhead(path: string): Promise<void> {
      const stored = parseJson((await unlessMissing(readFile(path, "utf8"))) ?? "");
      if (!isRecord(stored)) return;
      const tokens = await Promise.all(Object.keys(stored).map(storage.getItem));
      isKeptBack = tokens.includes(null);
    },
    async keychainOpened(isSignedIn: boolean): Promise<boolean> {
      if (!isSignedIn && !isKeptBack) return false;
      isKeptBack = false;
      const tokens = [...fresh];
      fresh.clear();
      if (isSignedIn) {
        for (const [key, value] of tokens) await (await loaded()).setItem(key, value);
        return false;
      }
      // The storage so far holds what stood in for the stored tokens.
      loading = undefined;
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
