import { useEffect } from "react";
import type { ConnectorRecord } from "../../shared/integrations.ts";
import { useConnectorsStore } from "./connectors-store.ts";

/** The HQ's connectors, read now and kept current while the caller is shown. */
export function useConnectors(): readonly ConnectorRecord[] {
  useEffect(() => {
    const { loadConnectors, initConnectorListeners } = useConnectorsStore.getState();
    loadConnectors();
    return initConnectorListeners();
  }, []);
  return useConnectorsStore((store) => store.connectors);
}
