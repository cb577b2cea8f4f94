import { useCallback, useEffect, useState } from "react";
import type { RuntimePlugins } from "../../shared/models.ts";
import { api } from "../lib/bridge.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { useRetryWhenHealthy } from "../lib/use-retry-when-healthy.ts";

interface RuntimeProviders extends RuntimePlugins {
  readonly loading: boolean;
  readonly error: string | null;
  readonly refetch: () => Promise<void>;
}

const NONE: RuntimePlugins = { providers: [], plugins: [] };

/** The AI providers that the HQ knows, with the plugins that brought them. */
export function useRuntimeProviders(): RuntimeProviders {
  const [runtime, setRuntime] = useState(NONE);
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState<string | null>(null);

  const refetch = useCallback(async () => {
    setLoading(true);
    try {
      setRuntime(await api().plugins.runtime());
      setError(null);
    } catch (failure) {
      setRuntime(NONE);
      setError(ipcErrorMessage(failure));
    }
    setLoading(false);
  }, []);
  useEffect(() => {
    refetch();
  }, [refetch]);
  useRetryWhenHealthy(error !== null, refetch);

  return { ...runtime, loading, error, refetch };
}
