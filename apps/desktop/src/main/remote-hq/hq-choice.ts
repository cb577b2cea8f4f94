import { isDeepStrictEqual } from "node:util";
import type { GatewayConnectionProfile, GatewayConnectionStatus } from "../../shared/hq.ts";
import { createLatest } from "../../shared/latest.ts";
import type { SettingsPatch } from "../../shared/settings.ts";
import type { ActiveHq, ConnectionSettings } from "../hq-connection/active-hq/active-hq.ts";
import type { RemoteGatewaySecrets } from "../hq-connection/active-hq/endpoint.ts";
import type { KeychainStore } from "../hq-lifecycle/keychain/keychain-store.ts";

/** The HQ of this computer, or one elsewhere with its keys. */
export interface NextHq {
  readonly profile: GatewayConnectionProfile;
  readonly secrets?: RemoteGatewaySecrets;
}

/** The one way to change the HQ in use. The last choice counts, however long an earlier one takes. */
export interface HqChoice {
  /**
   * `getReady` does all that can fail or take long: until it has ended, the old HQ stays in use. The
   * answer is null when another choice was made meanwhile; then nothing is stored.
   */
  choose(getReady: () => Promise<NextHq>): Promise<GatewayConnectionStatus | null>;
  /** For a new HQ on this computer, with which the application then begins anew. */
  chooseNewFolder(hqId: string): Promise<void>;
  /** The user stays with the HQ in use after all. */
  keep(): void;
}

const NO_SECRETS = { managementToken: "", chatToken: "" };

export function createHqChoice(deps: {
  activeHq: Pick<ActiveHq, "change" | "connectionStatus">;
  keychain: Pick<KeychainStore, "getRemoteGatewaySecrets" | "setRemoteGatewaySecrets">;
  settings: ConnectionSettings;
  /** Messages and stops on their way still reach the old HQ, unless it is slow to take them. */
  drainBackgroundTasks: () => Promise<void>;
  /** The pages start over with the new HQ. */
  refresh: () => Promise<void>;
}): HqChoice {
  const { activeHq, keychain, settings } = deps;
  const choices = createLatest();

  /**
   * The keychain has room for one remote HQ, and the new HQ's tokens must never be sent to the old
   * address. The application can end between any two writes, so the old address goes first, and it
   * comes back only once its own tokens are back.
   */
  async function storeRemote(
    profile: GatewayConnectionProfile,
    secrets: RemoteGatewaySecrets,
    isLast: () => boolean,
  ) {
    const oldSecrets = (await keychain.getRemoteGatewaySecrets()) ?? NO_SECRETS;
    const { gatewayConnection: old } = await settings.get();
    const wasRemote = old !== undefined && old.mode !== "local";

    /** A keychain that refuses the old tokens as it did the new ones holds the old ones still. */
    async function restore(): Promise<void> {
      await keychain.setRemoteGatewaySecrets(oldSecrets).catch(() => undefined);
      const held = (await keychain.getRemoteGatewaySecrets()) ?? NO_SECRETS;
      if (wasRemote && isDeepStrictEqual(held, oldSecrets)) {
        await settings.set({ gatewayConnection: old });
      }
    }

    if (wasRemote) {
      // A keychain that has locked itself refuses here, while the old address is still in its place.
      await keychain.setRemoteGatewaySecrets(oldSecrets);
      const { managementBaseUrl: _management, chatBaseUrl: _chat, ...withoutAddress } = old;
      await settings.set({ gatewayConnection: withoutAddress });
    }
    try {
      await keychain.setRemoteGatewaySecrets(secrets);
      // The keychain may have asked the user first, who has thought better of it.
      if (!isLast()) throw new Error("Another HQ was chosen.");
      await settings.set({ gatewayConnection: profile });
    } catch (error) {
      await restore().catch(() => undefined);
      throw error;
    }
  }

  return {
    keep: () => void choices.begin(),

    async choose(getReady) {
      const { isLast } = choices.begin();
      try {
        const { profile, secrets } = await getReady();
        await deps.drainBackgroundTasks();
        const isStored = await activeHq.change(async () => {
          if (!isLast()) return false;
          if (secrets) await storeRemote(profile, secrets, isLast);
          else await settings.set({ gatewayConnection: profile });
          return true;
        });
        if (!isStored) return null;
      } catch (error) {
        if (isLast()) throw error;
        return null;
      }
      await deps.refresh();
      return activeHq.connectionStatus();
    },

    chooseNewFolder(activeHqId) {
      choices.begin();
      const patch: SettingsPatch = {
        activeHqId,
        // An older version's name for the HQ that is left: the account would refuse the new one under it.
        hqId: undefined,
        setupCompletedAt: undefined,
        gatewayConnection: { mode: "local", updatedAt: new Date().toISOString() },
      };
      return activeHq.change(() => settings.set(patch));
    },
  };
}
