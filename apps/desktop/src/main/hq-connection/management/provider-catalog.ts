import type { RuntimePlugins } from "../../../shared/models.ts";
import {
  hasAiProviderCredential,
  isAiProviderCredentialKey,
} from "../../../shared/provider-credentials.ts";
import type { GatewayManagementClient } from "./gateway-management-client.ts";

interface Catalog {
  runtimePlugins(): Promise<Pick<RuntimePlugins, "providers">>;
}

/** The AI providers that the HQ knows; none when it can't say. */
async function readProviderCatalog(hq: Catalog): Promise<RuntimePlugins["providers"]> {
  try {
    return (await hq.runtimePlugins()).providers;
  } catch (error) {
    console.warn("[setup] could not read the HQ provider catalog:", error);
    return [];
  }
}

export type CredentialReader = Pick<GatewayManagementClient, "listCredentials" | "runtimePlugins">;

/** Whether the HQ can reach any AI provider. */
export async function readHasAiProviderCredential(hq: CredentialReader): Promise<boolean> {
  const keys = await hq.listCredentials();
  if (keys.length === 0) return false;
  return hasAiProviderCredential(keys, await readProviderCatalog(hq));
}

/** Stores any credential. The key of an AI provider is the last thing that the set-up needs. */
export async function setCredentialAndRecordSetup(
  hq: Pick<GatewayManagementClient, "setCredential"> & Catalog,
  key: string,
  value: string,
  markSetupCompleted: () => Promise<void>,
): Promise<void> {
  await hq.setCredential(key, value);
  const providers = await readProviderCatalog(hq);
  if (isAiProviderCredentialKey(key, providers)) await markSetupCompleted();
}
