import { bridge } from "../../shared/bridge-contract.ts";
import { createLatestByName } from "../../shared/latest.ts";
import type { ProviderKeyCheck } from "../../shared/models.ts";
import { parseProviderSecretKey } from "../../shared/provider-credentials.ts";
import { createKeyTrials } from "../account/provider-sign-ins/key-trials.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { bounded } from "../lib/in-background.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerCredentialChannels(
  channels: ChannelRegistry,
  deps: {
    hq(): Promise<GatewayManagementClient>;
    /** Stores a credential; the first key of an AI provider also completes the set-up. */
    saveCredential(hq: GatewayManagementClient, key: string, value: string): Promise<void>;
    onCredentialsListed(hq: GatewayManagementClient, keys: readonly string[]): void;
  },
): void {
  const { hq } = deps;

  /** Whatever keeps a key from being checked, the key itself may still be good. */
  async function keyCheckOrNotChecked(provider: string, name: string): Promise<ProviderKeyCheck> {
    requireKeyCheckPart("provider", provider);
    requireKeyCheckPart("name", name);
    const check = async () => (await hq()).checkProviderKey(provider, name);
    return bounded(check, KEY_NOT_CHECKED, CHECK_LIMIT_MS);
  }
  const trials = createKeyTrials(keyCheckOrNotChecked);
  const changesOf = createLatestByName();

  channels.handle(bridge.credentialsSet, async (key, value) => {
    const change = changesOf(key).begin();
    const client = await hq();
    const provider = parseProviderSecretKey(key)?.provider;
    if (provider !== undefined) await trials.refuseWrongKey(client, provider, value);
    // While its provider took its time, the key may have been replaced or removed.
    if (change.isNews()) await deps.saveCredential(client, key, value);
  });
  channels.handle(bridge.credentialsList, async () => {
    const client = await hq();
    const keys = await client.listCredentials();
    deps.onCredentialsListed(client, keys);
    return trials.leaveOut(client, keys);
  });
  channels.handle(bridge.credentialsRemove, async (key) => {
    changesOf(key).outdate();
    await (await hq()).removeCredential(key);
  });
  // Fails where it can't be read, which says nothing against what the page knows of the key.
  channels.handle(bridge.credentialsKeyCheck, async (provider, name) => {
    requireKeyCheckPart("provider", provider);
    requireKeyCheckPart("name", name);
    return (await hq()).providerKeyCheck(provider, name);
  });
  channels.handle(bridge.credentialsCheckKey, keyCheckOrNotChecked);
}

/** A provider that says nothing must not keep anybody from saving a key. */
const CHECK_LIMIT_MS = 15_000;
const KEY_NOT_CHECKED: ProviderKeyCheck = { result: "not_checked", checkedAt: null };
const KEY_CHECK_PART = /^[A-Za-z0-9._-]{1,64}$/;

function requireKeyCheckPart(what: string, value: unknown): void {
  if (typeof value === "string" && KEY_CHECK_PART.test(value)) return;
  throw new Error(`${what} must match ${KEY_CHECK_PART}`);
}
