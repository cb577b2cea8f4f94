import type { RuntimeProvider } from "./models.ts";

/** The names under which the HQ keeps the keys of AI providers: "<provider>-api-key:<key name>". */
export interface ProviderKeyName {
  readonly provider: string;
  readonly keyName: string;
}

export const KEY_NAME_ERROR = "Key name must contain only letters, numbers, and hyphens.";

/** Of keys that the HQ holds only to have them checked. With its underscore nobody can choose it. */
const TRIAL_KEY_NAME = "being_checked";
export const newTrialKeyName = (): string => `${TRIAL_KEY_NAME}_${crypto.randomUUID()}`;
export const isTrialKeyName = (keyName: string): boolean => keyName.startsWith(TRIAL_KEY_NAME);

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
    return key.startsWith(prefix) && key !== prefix && !isTrialKeyName(key.slice(prefix.length));
  });
}

export const hasAiProviderCredential = (
  keys: readonly string[],
  providers: readonly Provider[],
): boolean => keys.some((key) => isAiProviderCredentialKey(key, providers));
