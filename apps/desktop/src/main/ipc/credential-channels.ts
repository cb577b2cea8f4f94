import { bridge } from "../../shared/bridge-contract.ts";
import type { ProviderKeyCheck } from "../../shared/models.ts";
import {
  isTrialKeyName,
  newTrialKeyName,
  parseProviderSecretKey,
  providerSecretKey,
} from "../../shared/provider-credentials.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import type { ManagementClient } from "../hq-connection/management/management-client.ts";
import type { ChannelRegistry } from "./channel-registry.ts";
import type { DirectHq } from "./direct-hq.ts";

export function registerCredentialChannels(
  channels: ChannelRegistry,
  deps: {
    hq(): Promise<GatewayManagementClient>;
    directHq: DirectHq;
    /** Stores a credential; the first key of an AI provider also completes the set-up. */
    saveCredential(hq: GatewayManagementClient, key: string, value: string): Promise<void>;
  },
): void {
  const { hq } = deps;
  const underTrial = new Set<string>();

  channels.handle(bridge.credentialsSet, async (key, value) => {
    const client = await hq();
    const provider = parseProviderSecretKey(key)?.provider;
    if (provider !== undefined) await refuseWrongKey(client, provider, value);
    await deps.saveCredential(client, key, value);
  });
  /** A trial that never ended, such as one of an application that was killed, ends with a look. */
  channels.handle(bridge.credentialsList, async () => {
    const client = await hq();
    const keys = await client.listCredentials();
    const trials = keys.filter((key) => isTrialKeyName(parseProviderSecretKey(key)?.keyName ?? ""));
    for (const trial of trials.filter((key) => !underTrial.has(key))) void endTrial(client, trial);
    return keys.filter((key) => !trials.includes(key));
  });
  channels.handle(bridge.credentialsRemove, async (key) => (await hq()).removeCredential(key));

  /** Whatever keeps a key from being checked, the key itself may still be good. */
  async function keyCheckOrNotChecked(
    provider: string,
    name: string,
    run: (client: ManagementClient) => Promise<ProviderKeyCheck>,
  ): Promise<ProviderKeyCheck> {
    requireKeyCheckPart("provider", provider);
    requireKeyCheckPart("name", name);
    try {
      return await run(await deps.directHq("AI Providers"));
    } catch {
      return KEY_NOT_CHECKED;
    }
  }

  const checkKey = (provider: string, name: string) =>
    keyCheckOrNotChecked(provider, name, (client) => client.checkProviderKey(provider, name));

  /**
   * A key that its provider refuses must neither pass for a connection nor take the place of one
   * that works. The HQ can only check what it holds, so each key is tried under a name of its own.
   */
  async function refuseWrongKey(client: GatewayManagementClient, provider: string, value: string) {
    const keyName = newTrialKeyName();
    const trial = providerSecretKey(provider, keyName);
    underTrial.add(trial);
    try {
      await client.setCredential(trial, value);
      const check = await checkKey(provider, keyName).catch(() => KEY_NOT_CHECKED);
      if (check.result === "not_accepted") {
        throw new Error("The provider did not accept the key. Check it and save it again.");
      }
    } finally {
      await endTrial(client, trial);
      underTrial.delete(trial);
    }
  }

  channels.handle(bridge.credentialsKeyCheck, (provider, name) =>
    keyCheckOrNotChecked(provider, name, (client) => client.providerKeyCheck(provider, name)),
  );
  channels.handle(bridge.credentialsCheckKey, checkKey);
}

/** What can't be removed now is removed with the next look at the keys. */
const endTrial = (client: GatewayManagementClient, trial: string): Promise<void> =>
  client
    .removeCredential(trial)
    .catch((error: unknown) => console.error("[credentials] could not end a trial:", error));

const KEY_NOT_CHECKED: ProviderKeyCheck = { result: "not_checked", checkedAt: null };
const KEY_CHECK_PART = /^[A-Za-z0-9._-]{1,64}$/;

function requireKeyCheckPart(what: string, value: unknown): void {
  if (typeof value === "string" && KEY_CHECK_PART.test(value)) return;
  throw new Error(`${what} must match ${KEY_CHECK_PART}`);
}
