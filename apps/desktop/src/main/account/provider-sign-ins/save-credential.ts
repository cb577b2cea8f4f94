import type { ProviderOAuthCredential, RuntimePlugins } from "../../../shared/models.ts";
import { isAiProviderCredentialKey } from "../../../shared/provider-credentials.ts";
import type { GatewayManagementClient } from "../../hq-connection/management-client.ts";

type CredentialHq = Pick<GatewayManagementClient, "setCredential"> & {
  runtimePlugins(): Promise<Pick<RuntimePlugins, "providers">>;
};

/** Stores any credential. The key of an AI provider is the last thing that the set-up needs. */
export async function saveCredential(
  hq: CredentialHq,
  key: string,
  value: string,
  markSetupCompleted: () => Promise<void>,
): Promise<void> {
  await hq.setCredential(key, value);
  const providers = await hq.runtimePlugins().then(
    (runtime) => runtime.providers,
    (error) => {
      console.error("[setup] could not read the HQ provider catalog:", error);
      return [];
    },
  );
  if (isAiProviderCredentialKey(key, providers)) await markSetupCompleted();
}

export async function saveProviderSignIn(
  hq: Pick<GatewayManagementClient, "setProviderOAuthCredential">,
  credential: ProviderOAuthCredential,
  markSetupCompleted: () => Promise<void>,
): Promise<void> {
  await hq.setProviderOAuthCredential(credential);
  await markSetupCompleted();
}
