import { KnownFailure } from "../../shared/known-failure.ts";
import type { CatalogModel } from "../../shared/models.ts";
import {
  type CreationTarget,
  readCreationTarget,
} from "../agent-parts/creation/creation-target.ts";
import type { ScopedDefaults } from "../agent-parts/creation/scoped-defaults.ts";
import { api } from "../lib/bridge.ts";
import { firstModelWithKey } from "../providers/model-chain.ts";
import { toModelOption } from "../providers/model-options.ts";
import { providerLabel } from "../providers/provider-labels.ts";

export interface CreationModel extends CatalogModel {
  readonly providerLabel: string;
  readonly keyless: boolean;
  /** Unlike in the chat, not while the keys are unknown: a new agent must be able to answer. */
  readonly available: boolean;
}

export interface CreationSetup extends CreationTarget {
  readonly models: readonly CreationModel[];
  readonly status: keyof typeof STATUS;
}

export const targetChanged = (): KnownFailure =>
  new KnownFailure("The account or HQ changed. Check the target HQ and retry.", "targetChanged");

const STATUS = {
  offline: "HQ is offline. Connect to HQ and retry.",
  unknown: "HQ status is Unknown. Retry the check.",
  "catalog-error":
    "Model catalog check failed. Model availability is Unknown. Retry the check. Older HQ versions may need an update.",
  "credentials-error": "Provider check failed. Provider status is Unknown. Retry the check.",
  "no-provider": "No provider has a key. Add a key to select a model.",
  ready: "Provider key added",
};

export const creationSetupMessage = (status: CreationSetup["status"], selectedKeyless = false) =>
  status === "ready" && selectedKeyless ? "No key needed" : STATUS[status];

/** Whether an agent can be made now, and with which models. No answer spans a change of HQ. */
export async function readCreationSetup(account: string, refresh = false): Promise<CreationSetup> {
  const before = await readCreationTarget(account);
  const [catalog, keys, runtime] = await Promise.all([
    (refresh ? api().modelsRefresh() : api().modelsList()).catch(() => null),
    api()
      .credentialsList()
      .catch(() => null),
    api()
      .plugins.runtime()
      .catch(() => null),
  ]);
  const target = await readCreationTarget(account);
  if (target.scope !== before.scope) throw targetChanged();

  const providers = runtime?.providers ?? [];
  const models = (catalog?.models ?? []).map((model) => {
    const { keyless, available } = toModelOption(model, keys, providers);
    const label = providerLabel(model.provider, providers);
    return { ...model, providerLabel: label, keyless, available: keys !== null && available };
  });
  const statusOf = (): CreationSetup["status"] => {
    if (target.health === "unhealthy") return "offline";
    if (target.health !== "healthy") return "unknown";
    if (!catalog) return "catalog-error";
    if (!keys) return "credentials-error";
    return models.some(({ available }) => available) ? "ready" : "no-provider";
  };
  return { ...target, models, status: statusOf() };
}

export const isAvailable = (models: readonly CreationModel[], id: string): boolean =>
  models.some(({ value, available }) => value === id && available);

/** The chain of a new draft: the remembered one as far as it still works. */
export function chooseCreationDefaults(
  models: readonly CreationModel[],
  saved: ScopedDefaults | null,
): ScopedDefaults {
  if (!saved || !isAvailable(models, saved.model)) {
    return { model: firstModelWithKey(models), fallbackModels: [] };
  }
  const { model } = saved;
  const stillWorks = (id: string) => id !== model && isAvailable(models, id);
  return { model, fallbackModels: [...new Set(saved.fallbackModels)].filter(stillWorks) };
}
