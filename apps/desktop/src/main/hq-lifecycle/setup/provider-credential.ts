/*
 * Answers from the credentials an HQ lists, weighed against its provider catalog. With no
 * credentials the answer is no and the catalog isn't read; a failing request rejects, so callers
 * must handle that.
 */
import { hasAiProviderCredential } from "../../../shared/provider-credentials.ts";
import type { GatewayManagementClient } from "../../hq-connection/management/gateway-management-client.ts";
import { readProviderCatalog } from "../../hq-connection/management/provider-catalog.ts";

export type CredentialReader = Pick<GatewayManagementClient, "listCredentials" | "runtimePlugins">;

/** Whether the HQ can reach any AI provider. */
export async function readHasAiProviderCredential(hq: CredentialReader): Promise<boolean> {
  const keys = await hq.listCredentials();
  if (keys.length === 0) return false;
  return hasAiProviderCredential(keys, await readProviderCatalog(hq));
}
