import {
  anyRecord,
  flag,
  list,
  number,
  optional,
  orElse,
  type Read,
  reads,
  record,
  text,
  textOrNull,
  word,
} from "./reader.ts";
import { isRecord } from "./records.ts";

export type CatalogModel = Read<typeof catalogModel>;
const catalogModel = record({
  /** "<provider>/<model>", as an agent's configuration stores it. */
  value: text,
  label: text,
  provider: text,
});

export type ModelCatalog = Read<typeof modelCatalog>;
export const modelCatalog = record({ models: list(catalogModel, "value") });

export type RuntimeProvider = Read<typeof runtimeProvider>;
const runtimeProvider = record({
  id: text,
  label: text,
  keyless: optional(flag),
  pluginName: optional(text),
  ui: optional(
    record({
      sortOrder: optional(number),
      description: optional(text),
      keyConsoleUrl: optional(text),
      keyPlaceholder: optional(text),
    }),
  ),
});

export type RuntimePlugins = Read<typeof runtimePlugins>;
export const runtimePlugins = record({
  providers: list(runtimeProvider, "id"),
  plugins: orElse(list(anyRecord), []),
});

export type ProviderKeyCheck = Read<typeof keyCheck>;
export const keyCheck = record({
  result: word<"accepted" | "not_accepted" | "not_checked">(),
  checkedAt: textOrNull,
});

export interface ProviderOAuthCredential {
  readonly provider: string;
  readonly name: string;
  readonly access: string;
  readonly refresh: string;
  /** In milliseconds since the epoch. */
  readonly expires: number;
}

export type SignInResult =
  { readonly success: true } | { readonly success: false; readonly error: string };

export interface ClaudeOAuthFlow {
  readonly authorizeUrl: string;
  readonly state: string;
  readonly verifier: string;
}

const tier = reads((value) => typeof value === "string" || typeof value === "number");

const isTexts = (value: unknown): value is Record<string, string> =>
  isRecord(value) && Object.values(value).every((each) => typeof each === "string");

const listedModels = orElse(list(record({ value: text, label: text })), []);

/** Where the HQ's list of models came from, and what it left out. */
export type ModelsDebugSnapshot = Read<typeof modelsDebug>;
export const modelsDebug = record({
  /** "live": from the providers; "bootstrap": the built-in list, while no provider has a key. */
  source: text,
  fetchedAt: orElse(text, ""),
  supportedModelsReviewedAt: orElse(text, ""),
  providersConfigured: orElse(list(text), []),
  providersAvailable: orElse(list(text), []),
  models: listedModels,
  bootstrap: listedModels,
  patterns: orElse(list(record({ provider: text, pattern: text, tier })), []),
  /** The last failed fetch of each provider. */
  errors: orElse(reads(isTexts), {}),
});
