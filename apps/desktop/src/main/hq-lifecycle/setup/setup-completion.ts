import { existsSync } from "node:fs";
import { join } from "node:path";
import { quietTimeout } from "../../lib/timers.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { hasDesktopState } from "../data-home/desktop-state.ts";

/** Knows whether the first run is over, and remembers it when it is. */
export interface SetupCompletion {
  isCompleted(): Promise<boolean>;
  /** Also true for the set-up of an older version, which recorded no time. */
  isConfigured(): Promise<boolean>;
  /** Never fails: what the disk doesn't take now is recorded as soon as it does. */
  mark(): Promise<void>;
}

const MARK_AGAIN_MS = 10_000;

export function createSetupCompletion(settings: SettingsStore, hqDir: string): SetupCompletion {
  const isCompleted = async () => Boolean((await settings.get()).setupCompletedAt);

  const hasOlderSetup = () => existsSync(join(hqDir, "credentials.enc")) && hasDesktopState(hqDir);

  async function mark(): Promise<void> {
    try {
      if (await isCompleted()) return;
      await settings.set({ setupCompletedAt: new Date().toISOString() });
    } catch (error) {
      console.error("[km] failed to persist setupCompletedAt:", error);
      quietTimeout(mark, MARK_AGAIN_MS);
    }
  }

  return {
    isCompleted,
    isConfigured: async () => (await isCompleted()) || hasOlderSetup(),
    mark,
  };
}
