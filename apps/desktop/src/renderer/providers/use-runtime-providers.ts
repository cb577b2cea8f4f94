import { useCallback, useEffect, useState } from "react";
import { createLatest } from "../../shared/latest.ts";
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
  const [latest] = useState(createLatest);

  const refetch = useCallback(async () => {
    const reading = latest.begin();
    setLoading(true);
    try {
      const found = await api().plugins.runtime();
      if (!reading.isNews()) return;
      setRuntime(found);
      setError(null);
    } catch (failure) {
      // One that began before the HQ was back may fail minutes after the next has succeeded.
      if (!reading.isLast()) return;
      setRuntime(NONE);
      setError(ipcErrorMessage(failure));
    }
    setLoading(false);
  }, [latest]);
  useEffect(() => {
    refetch();
  }, [refetch]);
  useRetryWhenHealthy(error !== null, refetch);

  return { ...runtime, loading, error, refetch };
}
