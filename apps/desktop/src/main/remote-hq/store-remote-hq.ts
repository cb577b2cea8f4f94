import type { ConnectionSettings } from "../hq-connection/active-hq/active-hq.ts";
import type { KeychainStore } from "../hq-lifecycle/keychain/keychain-store.ts";
import type { RemoteHq } from "./relay-input.ts";

const NO_SECRETS = { managementToken: "", chatToken: "" };

/**
 * The keychain has room for one remote HQ. Its tokens and its address change together or not at
 * all, or the new HQ's tokens would be sent to the old address.
 */
export async function storeRemoteHq(
  { profile, secrets }: RemoteHq,
  deps: {
    keychain: Pick<KeychainStore, "getRemoteGatewaySecrets" | "setRemoteGatewaySecrets">;
    settings: ConnectionSettings;
  },
): Promise<void> {
  const { keychain, settings } = deps;
  const before = (await keychain.getRemoteGatewaySecrets()) ?? NO_SECRETS;
  try {
    await keychain.setRemoteGatewaySecrets(secrets);
    await settings.set({ gatewayConnection: profile });
  } catch (error) {
    await keychain.setRemoteGatewaySecrets(before).catch(() => forgetAddress(settings));
    throw error;
  }
}

/** Nobody knows whose tokens the keychain holds now. */
async function forgetAddress(settings: ConnectionSettings): Promise<void> {
  const { gatewayConnection } = await settings.get();
  if (gatewayConnection?.mode !== "relay") return;
  const { managementBaseUrl: _management, chatBaseUrl: _chat, ...rest } = gatewayConnection;
  await settings.set({ gatewayConnection: rest });
}
