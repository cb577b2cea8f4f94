import type { ModelCatalog } from "@orvanta/desktop/shared/models.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { MODELS } from "../catalogue/models.ts";
import { PROVIDERS } from "../catalogue/providers.ts";
import { invalid } from "../failure.ts";
import type { Routes } from "../http/routes.ts";
import type { CredentialStore } from "../store/credential-store.ts";
import type { SettingsStore } from "../store/settings-store.ts";
import { oneOf } from "./fields.ts";

/** Who decides whether an input joins the running reply. */
type RoutingMode = "auto" | "ask";

/** A model chooses, for which there must be a key. */
export function messageRouting(settings: SettingsStore, credentials: CredentialStore) {
  const mode = settings.get<RoutingMode>("routingMode", "auto");
  const lacksKey = mode === "auto" && !hasKey(credentials.names(), "openrouter");
  return { mode, lacksKey, routes: mode === "auto" && !lacksKey };
}

export function runtimeRoutes(
  settings: SettingsStore,
  credentials: CredentialStore,
  startedAt: string,
): Routes {
  const catalog: ModelCatalog = { models: MODELS };
  const speech = () => ({
    config: { stt: { language: settings.get<string | null>("speechLanguage", null) } },
  });
  const routing = () => {
    const { mode, lacksKey } = messageRouting(settings, credentials);
    return { config: { mode }, reason: lacksKey ? "no_openrouter_key" : undefined };
  };

  return {
    "GET /models": ({ query }) =>
      query.get("debug") === "true" ? modelSnapshot(credentials.names(), startedAt) : catalog,
    "POST /models/refresh": () => catalog,
    "GET /speech/config": speech,
    "PATCH /speech/config": ({ body: { stt } }) => {
      const language = isRecord(stt) ? stt.language : undefined;
      if (language !== null && typeof language !== "string") {
        throw invalid("The language must be a code or null.");
      }
      settings.set("speechLanguage", language);
      return speech();
    },
    "GET /message-routing/config": routing,
    "PATCH /message-routing/config": ({ body }) => {
      settings.set("routingMode", oneOf<RoutingMode>(body, "mode", ["auto", "ask"]));
      return routing();
    },
  };
}

const hasKey = (credentialNames: readonly string[], provider: string): boolean =>
  credentialNames.some((name) => name.startsWith(`${provider}-api-key:`));

function modelSnapshot(credentialNames: readonly string[], startedAt: string) {
  const configured = PROVIDERS.filter(({ id }) => hasKey(credentialNames, id));
  return {
    source: configured.length > 0 ? "live" : "bootstrap",
    fetchedAt: startedAt,
    supportedModelsReviewedAt: "2026-01-15",
    providersConfigured: configured.map(({ id }) => id),
    providersAvailable: PROVIDERS.map(({ id }) => id),
    models: MODELS,
    bootstrap: MODELS,
    patterns: PROVIDERS.map(({ id }) => ({ provider: id, pattern: "*", tier: 1 })),
    errors: {},
  };
}
