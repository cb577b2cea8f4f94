/*
 * Finds out whether the active HQ can take a new agent, and with which models. One read gathers
 * the target, the catalog, the keys, the running providers and the settings, and folds them into a
 * CreationSetup with a single status. Failed reads become null and show up in the status or as
 * missing defaults, while a change of scope during the read throws instead.
 */
import { KnownFailure } from "../../shared/known-failure.ts";
import type { CatalogModel } from "../../shared/models.ts";
import type { DesktopSettings } from "../../shared/settings.ts";
import {
  type CreationTarget,
  readCreationTarget,
} from "../agent-parts/creation/creation-target.ts";
import { api } from "../lib/api.ts";
import { firstModelWithKey, type ModelChain } from "../providers/model-chain.ts";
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
  /** What a new agent begins with, as far as it works. */
  readonly defaults: ModelChain;
  /**
   * Tied to the keys of STATUS, so a new status doesn't compile without its sentence there.
   */
  readonly status: keyof typeof STATUS;
}

/**
 * A function, so each throw gets an error of its own.
 */
export const targetChanged = (): KnownFailure =>
  new KnownFailure("The account or HQ changed. Check the target HQ and retry.");

const STATUS = {
  offline: "HQ is offline. Connect to HQ and retry.",
  unknown: "HQ status is Unknown. Retry the check.",
  "catalog-error":
    "Model catalog check failed. Model availability is Unknown. Retry the check. Older HQ versions may need an update.",
  "credentials-error": "Provider check failed. Provider status is Unknown. Retry the check.",
  "no-provider": "No provider has a key. Add a key to select a model.",
  ready: "Provider key added",
};

/**
 * Being keyless changes only the sentence for "ready"; any other status is a problem of the HQ and
 * goes first.
 */
export const creationSetupMessage = (status: CreationSetup["status"], selectedKeyless = false) =>
  status === "ready" && selectedKeyless ? "No key needed" : STATUS[status];

/** Whether an agent can be made now, and with which models. No answer spans a change of HQ. */
export async function readCreationSetup(refresh = false): Promise<CreationSetup> {
  const before = await readCreationTarget();
  // Each read catches its own failure, since a single rejection would make Promise.all lose the
  // other answers.
  const [catalog, keys, runtime, settings] = await Promise.all([
    (refresh ? api.modelsRefresh() : api.modelsList()).catch(() => null),
    api.credentialsList().catch(() => null),
    api.plugins.runtime().catch(() => null),
    api.settingsGet().catch(() => null),
  ]);
  // Read a second time because the HQ may have changed while the answers were under way. The later
  // target is the one returned, and its health decides the status.
  const target = await readCreationTarget();
  if (target.scope !== before.scope) throw targetChanged();

  const providers = runtime?.providers ?? [];
  const models = (catalog?.models ?? []).map((model) => {
    const { keyless, available } = toModelOption(model, keys, providers);
    const label = providerLabel(model.provider, providers);
    // While the keys are null no model is available, whatever toModelOption says.
    return { ...model, providerLabel: label, keyless, available: keys !== null && available };
  });
  // The order matters: an HQ that is offline is reported as such even when its catalog and keys
  // failed too.
  const statusOf = (): CreationSetup["status"] => {
    if (target.health === "unhealthy") return "offline";
    if (target.health !== "healthy") return "unknown";
    if (!catalog) return "catalog-error";
    if (!keys) return "credentials-error";
    return models.some(({ available }) => available) ? "ready" : "no-provider";
  };
  return { ...target, models, defaults: defaultsAmong(models, settings), status: statusOf() };
}

export const isAvailable = (models: readonly CreationModel[], id: string): boolean =>
  models.some(({ value, available }) => value === id && available);

/** What stands under "Agent defaults", without what this HQ can't use now. */
function defaultsAmong(
  models: readonly CreationModel[],
  settings: DesktopSettings | null,
): ModelChain {
  const { defaultModel: model = "", defaultFallbackModels = [] } = settings ?? {};
  // Without the default model its fallbacks are dropped as well.
  if (!isAvailable(models, model)) return { model: firstModelWithKey(models), fallbackModels: [] };
  const stillWorks = (id: string) => id !== model && isAvailable(models, id);
  // With default a, fallbacks b, a, b, c and c unavailable, the set leaves b, a, c and the filter
  // leaves b.
  return { model, fallbackModels: [...new Set(defaultFallbackModels)].filter(stillWorks) };
}
