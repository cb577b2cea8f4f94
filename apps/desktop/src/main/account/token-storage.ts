import { readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import type { TokenStorage } from "@clerk/electron";
import { ACCOUNT_TOKEN_KEY } from "../../shared/account.ts";
import { isRecord, parseJson } from "../../shared/records.ts";

const TOKEN_FILE = "clerk-tokens";

/** Keeps the account's token as the SDK does, and makes up for a keychain that was locked. */
export interface AccountTokenStorage extends TokenStorage {
  /** The page will ask for the stored token first of all; its key is fetched while it loads. */
  readAhead(): Promise<unknown>;
  /**
   * Stores what a locked keychain has not taken, if anybody was signed in since the start. Otherwise
   * true when there is an earlier sign-in that it kept back.
   */
  keychainOpened(wasSignedIn: boolean): Promise<boolean>;
}

export function openTokenStorage(userDataDir: string): AccountTokenStorage {
  setDamagedTokensAside(join(userDataDir, `${TOKEN_FILE}.json`));
  // The SDK's storage takes a while to load, which the first window needn't wait for.
  const open = async () => (await import("@clerk/electron/storage")).storage({ name: TOKEN_FILE });
  let loading: Promise<TokenStorage> | undefined;
  const loaded = () => {
    loading ??= open().catch((error: unknown) => {
      loading = undefined;
      throw error;
    });
    return loading;
  };
  /** The page's last one. What a locked keychain doesn't take, the storage keeps for this run only. */
  let newest: string | undefined;

  return {
    getItem: async (key) => (await loaded()).getItem(key),
    async setItem(key, value) {
      newest = value;
      await (await loaded()).setItem(key, value);
    },
    async removeItem(key) {
      newest = undefined;
      await (await loaded()).removeItem(key);
    },
    readAhead: async () => (await loaded()).getItem(ACCOUNT_TOKEN_KEY),

    async keychainOpened(wasSignedIn) {
      if (newest === undefined) return false;
      const anew = await open();
      const stored = await anew.getItem(ACCOUNT_TOKEN_KEY);
      if (newest === stored) return false;
      if (wasSignedIn) await (await loaded()).setItem(ACCOUNT_TOKEN_KEY, newest);
      if (wasSignedIn || !stored) return false;
      newest = stored;
      loading = Promise.resolve(anew);
      return true;
    },
  };
}

/**
 * The SDK's storage fails on such a file at every start, and nobody could ever sign in again. One that
 * a virus scanner holds for a moment is read later.
 */
function setDamagedTokensAside(path: string): void {
  const text = readNow(path);
  if (text === undefined || isRecord(parseJson(text))) return;
  const kept = `${path}.${Date.now()}.bak`;
  renameSync(path, kept);
  console.warn(`[km] ${TOKEN_FILE}.json does not parse; kept it as ${kept}`);
}

function readNow(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8");
  } catch {
    return undefined;
  }
}
