import { access } from "node:fs/promises";
import { join } from "node:path";
import { readDesktopState } from "../data-home/desktop-state.ts";
import type { SettingsStore } from "../settings/settings-store.ts";

/** Knows whether the first run is over, and remembers it when it is. */
export interface SetupCompletion {
  isCompleted(): Promise<boolean>;
  /** Also true for the set-up of an older version, which recorded no time. */
  isConfigured(): Promise<boolean>;
  /** Never fails: unrecorded, the next status finds out again. */
  mark(): Promise<void>;
}

export function createSetupCompletion(settings: SettingsStore, hqDir: string): SetupCompletion {
  const isCompleted = async () => Boolean((await settings.get()).setupCompletedAt);

  const hasOlderSetup = async () => {
    const credentials = access(join(hqDir, "credentials.enc"));
    const isThere = await credentials.then(
      () => true,
      () => false,
    );
    return isThere && (await readDesktopState(hqDir)) !== null;
  };

  return {
    isCompleted,
    isConfigured: async () => (await isCompleted()) || hasOlderSetup(),
    async mark() {
      try {
        if (await isCompleted()) return;
        await settings.set({ setupCompletedAt: new Date().toISOString() });
      } catch (error) {
        console.error("[km] failed to persist setupCompletedAt:", error);
      }
    },
  };
}
