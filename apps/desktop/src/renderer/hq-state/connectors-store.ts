import type { ConnectorRecord } from "../../shared/integrations.ts";
import { api } from "../lib/bridge.ts";
import { createHqStore } from "./hq-store.ts";

interface ConnectorsStore {
  readonly connectors: readonly ConnectorRecord[];
  readonly error: string | null;
  /** Only the newest read counts; after a failed one the list stays as it was. */
  loadConnectors(): Promise<void>;
  /** Follows what the HQ tells of its connectors; the answer ends it. */
  initConnectorListeners(): () => void;
}

/** The outside tools that the HQ gives its agents. */
export const useConnectorsStore = createHqStore<ConnectorsStore>((set, get) => {
  let newest = 0;
  return {
    connectors: [],
    error: null,

    async loadConnectors() {
      newest += 1;
      const own = newest;
      try {
        const connectors = await api().mcpListConnectors();
        if (own === newest) set({ connectors, error: null });
      } catch {
        if (own !== newest) return;
        set({ error: "Could not refresh connectors. Check your HQ connection and try again." });
      }
    },

    initConnectorListeners: () =>
      api().onMcpStatusChanged(({ serverName, status }) => {
        if (status === "removed") {
          // A read that began before would bring it back.
          newest += 1;
          set(({ connectors }) => ({
            connectors: connectors.filter(({ name }) => name !== serverName),
          }));
          return;
        }
        set(({ connectors }) => ({
          connectors: connectors.map((connector) =>
            connector.name === serverName ? { ...connector, status } : connector,
          ),
        }));
        get().loadConnectors();
      }),
  };
});
