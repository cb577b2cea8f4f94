import type { GatewayConnectionProfile, GatewayConnectionStatus } from "../../shared/hq.ts";
import { createLatest } from "../../shared/latest.ts";
import type { SettingsPatch } from "../../shared/settings.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { RemoteHqs } from "./remote-hqs.ts";

export type HqChoice = ReturnType<typeof createHqChoice>;

export const localHqProfile = (): GatewayConnectionProfile => ({
  mode: "local",
  updatedAt: new Date().toISOString(),
});

/** The one way to change the HQ in use. The last choice counts, however long an earlier one takes. */
export function createHqChoice(deps: {
  activeHq: Pick<ActiveHq, "profile" | "connectionStatus">;
  settings: Pick<SettingsStore, "get" | "set">;
  remoteHqs: Pick<RemoteHqs, "keepOlder">;
  /** Messages and stops on their way still reach the old HQ, unless it is slow to take them. */
  drainBackgroundTasks: () => Promise<void>;
  /** The pages start over with the new HQ. */
  refresh: () => Promise<void>;
}) {
  const { activeHq, settings } = deps;
  const choices = createLatest();
  const keepWayBack = async () => deps.remoteHqs.keepOlder(await activeHq.profile());

  return {
    /** The user stays with the HQ in use after all. */
    stay: () => void choices.begin(),

    /**
     * `getReady` does all that can fail or take long: until it has ended, the old HQ stays in use. The
     * answer is null when another choice was made meanwhile; then nothing is stored.
     */
    async choose(
      getReady: () => Promise<GatewayConnectionProfile>,
    ): Promise<GatewayConnectionStatus | null> {
      const { isLast } = choices.begin();
      try {
        const gatewayConnection = await getReady();
        await keepWayBack();
        await deps.drainBackgroundTasks();
        if (!isLast()) return null;
        await settings.set({ gatewayConnection });
      } catch (error) {
        if (isLast()) throw error;
        return null;
      }
      await deps.refresh();
      return activeHq.connectionStatus();
    },

    /** For another HQ on this computer, with which the application then begins anew. */
    async chooseFolder(activeHqId: string, { isSetUp }: { isSetUp: boolean }): Promise<void> {
      choices.begin();
      await keepWayBack();
      const patch: SettingsPatch = {
        activeHqId,
        // An older version's name for the HQ that is left: the account would refuse the next one under it.
        hqId: undefined,
        setupCompletedAt: isSetUp ? new Date().toISOString() : undefined,
        gatewayConnection: localHqProfile(),
      };
      await settings.set(patch);
    },
  };
}
