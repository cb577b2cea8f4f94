import type { CatalogModel, RuntimeProvider } from "../../shared/models.ts";
import { hasAiProviderCredential } from "../../shared/provider-credentials.ts";

export interface ModelOption extends CatalogModel {
  /** It can be used now, as far as anybody can tell. */
  readonly available: boolean;
  readonly keyless: boolean;
}

/** `keys` is null where they could not be read: that must not lock the user out of every model. */
export function toModelOption(
  { value, label, provider }: CatalogModel,
  keys: readonly string[] | null,
  catalog: readonly RuntimeProvider[],
): ModelOption {
  const keyless = catalog.find(({ id }) => id === provider)?.keyless === true;
  return {
    value,
    label,
    provider,
    available: keys === null || keyless || hasAiProviderCredential(keys, [{ id: provider }]),
    keyless,
  };
}

/** One model may be had from several providers, and its name alone doesn't say who is paid. */
export function toldApart(
  models: readonly ModelOption[],
  labelOf: (provider: string) => string,
): readonly ModelOption[] {
  const sellers = Map.groupBy(models, ({ label }) => label);
  return models.map((model) =>
    (sellers.get(model.label)?.length ?? 0) > 1
      ? { ...model, label: `${model.label} (${labelOf(model.provider)})` }
      : model,
  );
}

export const NO_KEY_NOTE = "no key";

/** Providers in the order in which they first occur. */
export const groupModelsByProvider = (
  models: readonly ModelOption[],
): (readonly [provider: string, models: readonly ModelOption[]])[] => [
  ...Map.groupBy(models, ({ provider }) => provider),
];
