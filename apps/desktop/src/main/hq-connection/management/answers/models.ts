import type {
  CatalogModel,
  ModelCatalog,
  ModelsDebugSnapshot,
  ProviderKeyCheck,
  RuntimePlugins,
  RuntimeProvider,
} from "../../../../shared/models.ts";
import { isRecord } from "../../../../shared/records.ts";
import {
  anyRecord,
  flag,
  list,
  number,
  optional,
  orElse,
  orNull,
  reads,
  record,
  text,
} from "../../../lib/reader.ts";

export const modelCatalog = record<ModelCatalog>({
  models: list(record<CatalogModel>({ value: text, label: text, provider: text }), "value"),
});

export const runtimePlugins = record<RuntimePlugins>({
  providers: list(
    record<RuntimeProvider>({
      id: text,
      label: text,
      keyless: optional(flag),
      pluginName: optional(text),
      ui: orElse(
        record<NonNullable<RuntimeProvider["ui"]>>({
          sortOrder: optional(number),
          description: optional(text),
          keyConsoleUrl: optional(text),
          keyPlaceholder: optional(text),
        }),
        undefined,
      ),
    }),
    "id",
  ),
  plugins: orElse(list(anyRecord), []),
});

export const keyCheck = record<ProviderKeyCheck>({
  result: text,
  checkedAt: orElse(orNull(text), null),
});

const tier = reads((value) => typeof value === "string" || typeof value === "number");

const isTexts = (value: unknown): value is Record<string, string> =>
  isRecord(value) && Object.values(value).every((each) => typeof each === "string");

type Listed<Key extends "models" | "bootstrap" | "patterns"> = ModelsDebugSnapshot[Key][number];

const listedModels = orElse(list(record<Listed<"models">>({ value: text, label: text })), []);

export const modelsDebug = record<ModelsDebugSnapshot>({
  source: text,
  fetchedAt: orElse(text, ""),
  supportedModelsReviewedAt: orElse(text, ""),
  providersConfigured: orElse(list(text), []),
  providersAvailable: orElse(list(text), []),
  models: listedModels,
  bootstrap: listedModels,
  patterns: orElse(list(record<Listed<"patterns">>({ provider: text, pattern: text, tier })), []),
  errors: orElse(reads(isTexts), {}),
});
