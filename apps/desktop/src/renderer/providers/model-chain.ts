import type { AgentConfig } from "../../shared/agents.ts";
import type { CatalogModel } from "../../shared/models.ts";
import { type ModelOption, NO_KEY_NOTE } from "./model-options.ts";

export interface ModelChain {
  readonly model: string;
  /** In the order in which the HQ tries them. */
  readonly fallbackModels: readonly string[];
}

/** Those of the agent's models, by their ids. */
export const providersOf = ({ model = "", fallbackModels = [] }: AgentConfig): string[] => {
  const ids = [model, ...fallbackModels].filter(Boolean);
  return [...new Set(ids.map((id) => id.slice(0, id.indexOf("/"))))];
};

/** With another primary model. If that was a fallback, the two change places: none is there twice. */
export const withPrimary = (
  { model = "", fallbackModels = [] }: AgentConfig,
  chosen: string,
): ModelChain => ({
  model: chosen,
  fallbackModels: fallbackModels.map((id) => (id === chosen ? model : id)).filter(Boolean),
});

/** The label of a model, or its id without the provider where the list lacks it. */
export const modelLabel = (options: readonly CatalogModel[], id: string): string =>
  options.find(({ value }) => value === id)?.label ?? id.slice(id.indexOf("/") + 1);

/** What a chain begins with when nothing was chosen: a model that the user has paid a key for. */
export function firstModelWithKey(
  options: readonly Pick<ModelOption, "value" | "available" | "keyless">[],
): string {
  const usable = options.filter(({ available }) => available);
  return (usable.find(({ keyless }) => !keyless) ?? usable[0])?.value ?? "";
}

interface ChainChoices {
  /** With their notes in their labels. One that isn't allowed shows only while the chain uses it. */
  readonly visible: readonly ModelOption[];
  /** For the row of this fallback: itself, and what the chain doesn't use yet. */
  forFallback(id: string): readonly ModelOption[];
  readonly nextFallback: string | undefined;
  readonly lacksSavedModel: boolean;
}

/** What can be chosen for a chain. Without `allowedProviders` every provider is allowed. */
export function chainChoices(
  chain: readonly string[],
  options: readonly ModelOption[],
  allowedProviders?: readonly string[],
): ChainChoices {
  const isAllowed = ({ provider }: ModelOption) => allowedProviders?.includes(provider) ?? true;
  const isUsed = ({ value }: ModelOption) => chain.includes(value);
  const withNotes = (option: ModelOption) => ({
    ...option,
    label: `${option.label}${isAllowed(option) ? "" : " (not allowed)"}${option.available ? "" : ` (${NO_KEY_NOTE})`}`,
  });
  const visible = options.filter((option) => isAllowed(option) || isUsed(option)).map(withNotes);
  return {
    visible,
    forFallback: (id) => visible.filter((option) => option.value === id || !isUsed(option)),
    nextFallback: visible.find((option) => option.available && !isUsed(option))?.value,
    lacksSavedModel: chain.some((id) => id !== "" && !options.some(({ value }) => value === id)),
  };
}
