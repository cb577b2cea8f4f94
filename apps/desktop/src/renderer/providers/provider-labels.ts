import type { RuntimeProvider } from "../../shared/models.ts";

/** For where the HQ's own list of providers isn't at hand, or lacks one. */
const PROVIDER_LABELS = new Map([
  ["anthropic", "Anthropic"],
  ["openai", "OpenAI"],
  ["google", "Google"],
  ["google-gemini", "Google"],
  ["moonshotai", "Moonshot (Kimi)"],
  ["openrouter", "OpenRouter"],
  ["local-openai", "Local LLM"],
  ["mistral", "Mistral"],
  ["xai", "xAI"],
  ["deepseek", "DeepSeek"],
  ["groq", "Groq"],
]);

export const providerLabel = (id: string, catalog: readonly RuntimeProvider[] = []): string =>
  catalog.find((provider) => provider.id === id)?.label ?? PROVIDER_LABELS.get(id) ?? id;

/** None without an id, so that the caller can use a word of its own. */
export const providerName = (id: string | null | undefined): string | null =>
  id ? providerLabel(id) : null;
