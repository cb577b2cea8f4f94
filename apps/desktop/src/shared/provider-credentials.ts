import type { RuntimeProvider } from "./models.ts";

/** The names under which the HQ keeps the keys of AI providers: "<provider>-api-key:<key name>". */
export interface ProviderKeyName {
  readonly provider: string;
  readonly keyName: string;
}

export const KEY_NAME_ERROR = "Key name must contain only letters, numbers, and hyphens.";

/** Of a key that the HQ holds only to have it checked. With its underscore nobody can choose it. */
export const TRIAL_KEY_NAME = "being_checked";

type Provider = Pick<RuntimeProvider, "id">;

export const providerSecretKey = (provider: string, keyName = "default"): string =>
  `${provider}-api-key:${keyName}`;

export function parseProviderSecretKey(key: string): ProviderKeyName | null {
  const [, provider, keyName] = /^(.+)-api-key:(.+)$/s.exec(key) ?? [];
  return provider && keyName ? { provider, keyName } : null;
}

export function isAiProviderCredentialKey(key: string, providers: readonly Provider[]): boolean {
  return providers.some(({ id }) => {
    const prefix = providerSecretKey(id, "");
    return key.startsWith(prefix) && key !== prefix && key !== prefix + TRIAL_KEY_NAME;
  });
}

export const hasAiProviderCredential = (
  keys: readonly string[],
  providers: readonly Provider[],
): boolean => keys.some((key) => isAiProviderCredentialKey(key, providers));
