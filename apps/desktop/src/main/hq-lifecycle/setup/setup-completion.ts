import { existsSync } from "node:fs";
import { join } from "node:path";
import { quietTimeout } from "../../lib/timers.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { hasDesktopState } from "../data-home/desktop-state.ts";

const MARK_AGAIN_MS = 10_000;

export type SetupCompletion = ReturnType<typeof createSetupCompletion>;

/** Knows whether the first run is over, and remembers it when it is. */
export function createSetupCompletion(settings: SettingsStore, hqDir: string) {
  const isCompleted = async () => Boolean((await settings.get()).setupCompletedAt);

  const hasOlderSetup = () => existsSync(join(hqDir, "credentials.enc")) && hasDesktopState(hqDir);

  /** Never fails: what the disk doesn't take now is recorded as soon as it does. */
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
    /** Also true for the set-up of an older version, which recorded no time. */
    isConfigured: async () => (await isCompleted()) || hasOlderSetup(),
    mark,
  };
}
