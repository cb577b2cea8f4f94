import type { ConnectionSettings } from "../hq-connection/active-hq/active-hq.ts";
import type { KeychainStore } from "../hq-lifecycle/keychain/keychain-store.ts";
import type { RemoteHq } from "./relay-input.ts";

const NO_SECRETS = { managementToken: "", chatToken: "" };

/**
 * The keychain has room for one remote HQ, and the new HQ's tokens must never be sent to the old
 * address. The application can end between any two writes, so the old address goes first, and it
 * comes back only once its own tokens are back.
 */
export async function storeRemoteHq(
  { profile, secrets }: RemoteHq,
  deps: {
    keychain: Pick<KeychainStore, "getRemoteGatewaySecrets" | "setRemoteGatewaySecrets">;
    settings: ConnectionSettings;
  },
): Promise<void> {
  const { keychain, settings } = deps;
  const oldSecrets = (await keychain.getRemoteGatewaySecrets()) ?? NO_SECRETS;
  const { gatewayConnection: old } = await settings.get();
  const wasRemote = old !== undefined && old.mode !== "local";

  async function restore(): Promise<void> {
    await keychain.setRemoteGatewaySecrets(oldSecrets);
    if (wasRemote) await settings.set({ gatewayConnection: old });
  }

  if (wasRemote) {
    const { managementBaseUrl: _management, chatBaseUrl: _chat, ...withoutAddress } = old;
    await settings.set({ gatewayConnection: withoutAddress });
  }
  try {
    await keychain.setRemoteGatewaySecrets(secrets);
    await settings.set({ gatewayConnection: profile });
  } catch (error) {
    await restore().catch(() => undefined);
    throw error;
  }
}
