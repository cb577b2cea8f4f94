import type { RuntimePlugins } from "../../shared/models.ts";
import { useHqReturn } from "../asking/hq-return.ts";
import { useRead } from "../asking/use-read.ts";
import { api } from "../lib/api.ts";

const NONE: RuntimePlugins = { providers: [], plugins: [] };

/** The AI providers that the HQ knows, with the plugins that brought them. */
export function useRuntimeProviders() {
  const { value, failure: error, reload: refetch } = useRead(api.plugins.runtime);
  // Also while one is under way that began before the HQ was back: it may take minutes to fail.
  useHqReturn(!value || error !== null, refetch);
  return { ...(value ?? NONE), loading: !value && error === null, error, refetch };
}
