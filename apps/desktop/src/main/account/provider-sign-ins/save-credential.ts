import type { ProviderOAuthCredential, RuntimePlugins } from "../../../shared/models.ts";
import { isAiProviderCredentialKey } from "../../../shared/provider-credentials.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { readProviderCatalog } from "../../hq-connection/management/provider-catalog.ts";

type CredentialHq = Pick<GatewayManagementClient, "setCredential"> & {
  runtimePlugins(): Promise<Pick<RuntimePlugins, "providers">>;
};

/** Stores any credential. The key of an AI provider is the last thing that the set-up needs. */
export async function setCredentialAndRecordSetup(
  hq: CredentialHq,
  key: string,
  value: string,
  markSetupCompleted: () => Promise<void>,
): Promise<void> {
  await hq.setCredential(key, value);
  const providers = await readProviderCatalog(hq);
  if (isAiProviderCredentialKey(key, providers)) await markSetupCompleted();
}

export async function setProviderOAuthCredentialAndRecordSetup(
  hq: Pick<GatewayManagementClient, "setProviderOAuthCredential">,
  credential: ProviderOAuthCredential,
  markSetupCompleted: () => Promise<void>,
): Promise<void> {
  await hq.setProviderOAuthCredential(credential);
  await markSetupCompleted();
}
