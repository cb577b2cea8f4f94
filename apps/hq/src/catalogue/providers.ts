import type { RuntimeProvider } from "@orvanta/desktop/shared/models.ts";

export const PROVIDERS: readonly RuntimeProvider[] = [
  {
    id: "anthropic",
    label: "Anthropic",
    ui: {
      sortOrder: 1,
      description: "Claude models, with a subscription or an API key.",
      keyConsoleUrl: "https://console.anthropic.com/settings/keys",
      keyPlaceholder: "sk-ant-…",
    },
  },
  {
    id: "openai",
    label: "OpenAI",
    ui: {
      sortOrder: 2,
      description: "GPT models, with a ChatGPT subscription or an API key.",
      keyConsoleUrl: "https://platform.openai.com/api-keys",
      keyPlaceholder: "sk-…",
    },
  },
  {
    id: "openrouter",
    label: "OpenRouter",
    ui: {
      sortOrder: 3,
      description: "Many makers' models with one account.",
      keyConsoleUrl: "https://openrouter.ai/keys",
      keyPlaceholder: "sk-or-…",
    },
  },
  {
    id: "google",
    label: "Google",
    ui: {
      sortOrder: 4,
      description: "Gemini models with an API key.",
      keyConsoleUrl: "https://aistudio.google.com/apikey",
      keyPlaceholder: "AIza…",
    },
  },
  {
    id: "local-openai",
    label: "Local LLM",
    keyless: true,
    ui: { sortOrder: 5, description: "A model that runs on this computer. It needs no key." },
  },
];
