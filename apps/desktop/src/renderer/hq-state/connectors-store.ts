import type {
  ConnectorConfig,
  ConnectorRecord,
  ConnectorStatusChange,
} from "../../shared/integrations.ts";
import { api } from "../lib/bridge.ts";
import { errorMessage, plainError } from "../lib/ipc-error.ts";
import { onHqChange } from "./hq-events.ts";
import { createHqStore } from "./hq-store.ts";

const CONNECTOR_EVENTS = ["mcp:server-added", "mcp:server-removed"];

/** A change that fails rejects with a sentence of ours: the HQ's could repeat a secret. */
interface ConnectorsStore {
  readonly connectors: readonly ConnectorRecord[];
  /** The list was read at least once. */
  readonly loaded: boolean;
  readonly loading: boolean;
  readonly error: string | null;
  /** Null while it isn't known: it is written whole, so a guess would wipe the HQ's. */
  readonly allowlist: readonly string[] | null;
  readonly allowlistError: string | null;
  readonly savingAllowlist: boolean;
  /** Only the newest read counts; after a failed one the list stays as it was. */
  loadConnectors(): Promise<void>;
  addConnector(config: ConnectorConfig): Promise<ConnectorRecord>;
  removeConnector(name: string): Promise<void>;
  reconnectConnector(name: string): Promise<ConnectorRecord>;
  reauthorizeConnector(name: string): Promise<ConnectorRecord>;
  cancelAuthorization(name: string): Promise<unknown>;
  getConnector(name: string): Promise<ConnectorRecord>;
  loadAllowlist(): Promise<void>;
  /** Whether it was stored. Nothing is sent while the list is unknown or another write runs. */
  setAllowlist(patterns: readonly string[]): Promise<boolean>;
  /** Follows what the HQ tells of its connectors; the answer ends it. */
  initConnectorListeners(): () => void;
  takeStatus(change: ConnectorStatusChange): void;
}

/** The outside tools that the HQ gives its agents. */
export const useConnectorsStore = createHqStore<ConnectorsStore>((set, get) => {
  let newestRead = 0;
  let newestChange = 0;
  let newestAllowlist = 0;

  /** A read that began before a change would undo it on the page. */
  function dropReads() {
    newestRead += 1;
    set({ loading: false });
    if (!get().loaded) get().loadConnectors();
  }

  async function change<Answer>(
    send: () => Promise<Answer>,
    sentence: (failure: string) => string,
  ): Promise<Answer> {
    newestChange += 1;
    dropReads();
    set({ error: null });
    const answer = await send().catch((failure) => {
      throw new Error(sentence(errorMessage(failure)));
    });
    await get().loadConnectors();
    return answer;
  }

  return {
    connectors: [],
    loaded: false,
    loading: false,
    error: null,
    allowlist: null,
    allowlistError: null,
    savingAllowlist: false,

    async loadConnectors() {
      newestRead += 1;
      const own = newestRead;
      set({ loading: true, error: null });
      try {
        const connectors = await api().mcpListConnectors();
        if (own === newestRead) set({ connectors, loaded: true, loading: false });
      } catch {
        if (own === newestRead) set({ loading: false, error: FAILED.refresh });
      }
    },

    addConnector: (config) =>
      change(
        () => api().mcpAddConnector(config),
        () => FAILED.add,
      ),

    async removeConnector(name) {
      const removal = change(
        () => api().mcpRemoveConnector(name),
        (failure) => (failure.includes("comes from a plugin") ? fromPlugin(name) : FAILED.remove),
      );
      const own = newestChange;
      await removal.catch((failure) => {
        if (own === newestChange) set({ error: errorMessage(failure) });
        throw failure;
      });
    },

    reconnectConnector: (name) =>
      change(
        () => api().mcpReconnectConnector(name),
        () => FAILED.reconnect,
      ),

    reauthorizeConnector: (name) =>
      change(
        () => api().mcpReauthorize(name),
        () => FAILED.reauthorize,
      ),

    cancelAuthorization: (name) =>
      change(
        () => api().mcpCancelAuthorization(name),
        () => FAILED.cancel,
      ),

    getConnector: (name) => api().mcpGetConnector(name),

    async loadAllowlist() {
      if (get().savingAllowlist) return;
      newestAllowlist += 1;
      const own = newestAllowlist;
      set({ allowlistError: null });
      try {
        const allowlist = await api().mcpGetAllowlist();
        if (own === newestAllowlist) set({ allowlist });
      } catch (failure) {
        if (own === newestAllowlist) set({ allowlist: null, allowlistError: plainError(failure) });
      }
    },

    async setAllowlist(patterns) {
      if (get().allowlist === null || get().savingAllowlist) return false;
      newestAllowlist += 1;
      set({ savingAllowlist: true, allowlistError: null });
      try {
        await api().mcpSetAllowlist([...patterns]);
        set({ allowlist: patterns, savingAllowlist: false });
        return true;
      } catch (failure) {
        // It may be stored, with only its answer lost: a write from the old list would undo it.
        const allowlist = await api()
          .mcpGetAllowlist()
          .catch(() => null);
        set({ allowlist, allowlistError: plainError(failure), savingAllowlist: false });
        return false;
      }
    },

    // A listener outlives a switch of the HQ, so it may not write through this builder's `set`.
    initConnectorListeners() {
      const stopStatus = api().onMcpStatusChanged((told) => get().takeStatus(told));
      const stopEvents = onHqChange(CONNECTOR_EVENTS, () => get().loadConnectors());
      return () => {
        stopStatus();
        stopEvents();
      };
    },

    takeStatus({ serverName, status }) {
      const { connectors } = get();
      if (status === "removed") {
        dropReads();
        set({ connectors: connectors.filter(({ name }) => name !== serverName) });
        return;
      }
      set({
        connectors: connectors.map((connector) => {
          if (connector.name !== serverName) return connector;
          const { authUrl: _authUrl, error: _error, ...lasting } = connector;
          return { ...lasting, status };
        }),
      });
      get().loadConnectors();
    },
  };
});

const FAILED = {
  refresh: "Could not refresh connectors. Check your HQ connection and try again.",
  add: "Could not add the connector. Check its settings and your HQ connection, then try again.",
  remove: "Could not remove the connector. Check your HQ connection and try again.",
  reconnect: "Could not reconnect the connector. Check your HQ connection and try again.",
  reauthorize: "Could not restart authorization. Check your HQ connection and try again.",
  cancel: "Could not cancel authorization. Check the current status and try again.",
};

const fromPlugin = (name: string) =>
  `The ${name} connector comes from a plugin. To remove it, turn the plugin off in Settings > Plugins.`;
