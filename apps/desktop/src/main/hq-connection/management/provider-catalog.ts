import type { RuntimePlugins } from "../../../shared/models.ts";

/** The AI providers that the HQ knows; none when it can't say. */
export async function readProviderCatalog(hq: {
  runtimePlugins(): Promise<Pick<RuntimePlugins, "providers">>;
}): Promise<RuntimePlugins["providers"]> {
  try {
    return (await hq.runtimePlugins()).providers;
  } catch (error) {
    console.warn("[setup] could not read the HQ provider catalog:", error);
    return [];
  }
}
