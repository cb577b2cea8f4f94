import type { MobileEffort } from "@orvanta/desktop/shared/conversations.ts";
import type { CatalogModel } from "@orvanta/desktop/shared/models.ts";

interface ListedModel {
  readonly id: string;
  readonly label: string;
  readonly efforts: readonly MobileEffort[];
}

export const DEFAULT_MODEL = "anthropic/claude-sonnet-4.5";

/** What each provider offers, the most capable first. */
const LISTS: Readonly<Record<string, readonly ListedModel[]>> = {
  anthropic: [
    { id: "claude-opus-4.5", label: "Claude Opus 4.5", efforts: ["low", "medium", "high"] },
    {
      id: "claude-sonnet-4.5",
      label: "Claude Sonnet 4.5",
      efforts: ["low", "medium", "high", "xhigh"],
    },
    { id: "claude-haiku-4.5", label: "Claude Haiku 4.5", efforts: [] },
  ],
  openai: [
    { id: "gpt-5", label: "GPT-5", efforts: ["low", "medium", "high"] },
    { id: "gpt-5-mini", label: "GPT-5 mini", efforts: ["low", "medium", "high"] },
    { id: "gpt-4o-mini", label: "GPT-4o mini", efforts: [] },
  ],
  openrouter: [
    { id: "anthropic/claude-sonnet-4.5", label: "Claude Sonnet 4.5", efforts: ["low", "high"] },
    { id: "deepseek/deepseek-chat", label: "DeepSeek Chat", efforts: [] },
    { id: "mistralai/mistral-large", label: "Mistral Large", efforts: [] },
  ],
  google: [
    { id: "gemini-2.5-pro", label: "Gemini 2.5 Pro", efforts: ["low", "medium", "high"] },
    { id: "gemini-2.5-flash", label: "Gemini 2.5 Flash", efforts: [] },
  ],
  "local-openai": [{ id: "llama-3.3-70b", label: "Llama 3.3 70B", efforts: [] }],
};

export const MODELS: readonly CatalogModel[] = Object.entries(LISTS).flatMap(([provider, list]) =>
  list.map(({ id, label }) => ({ value: `${provider}/${id}`, label, provider })),
);

export function effortLevelsOf(model: string): readonly MobileEffort[] {
  const [provider = "", ...id] = model.split("/");
  const list = Object.hasOwn(LISTS, provider) ? LISTS[provider] : undefined;
  return list?.find((listed) => listed.id === id.join("/"))?.efforts ?? [];
}
