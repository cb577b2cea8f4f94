import { useEffect } from "react";
import type { AgentRecord } from "../../shared/agents.ts";
import type { FailureKind } from "../../shared/failure-kinds.ts";
import type {
  ConnectorConfig,
  ConnectorRecord,
  ConnectorStatusChange,
} from "../../shared/integrations.ts";
import { failureKind, ipcErrorMessage } from "../asking/ipc-error.ts";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { isEqual } from "../lib/reuse.ts";
import { onHqChange } from "./hq-events.ts";
import { holdList } from "./hq-list.ts";

const CONNECTOR_EVENTS = ["mcp:server-added", "mcp:server-removed"];

const UNREAD = {
  connectors: [] as readonly ConnectorRecord[],
  /** The list was read at least once. */
  loaded: false,
  loading: false,
  error: null as string | null,
  /** Null while it isn't known. */
  allowlist: null as readonly string[] | null,
  allowlistError: null as string | null,
};

/**
 * The outside tools that the HQ gives its agents. A change that fails rejects with a sentence of ours: the
 * HQ's could repeat a secret.
 */
export const useConnectorsStore = createHqStoreWith(UNREAD, (set, get) => {
  // Why a change was refused stays in `error`, also when the read after it fails.
  const list = holdList<ConnectorRecord>({
    read: () => api.mcpListConnectors(),
    held: () => get().connectors,
    show: ({ items, error, ...state }) =>
      set(({ error: said }) => ({
        ...state,
        ...(items && { connectors: items, loaded: true }),
        ...(error !== undefined && { error: error && (said ?? error) }),
      })),
    errorText: () => FAILED.refresh,
  });
  const patterns = holdList<string>({
    read: () => api.mcpGetAllowlist(),
    held: () => get().allowlist ?? [],
    show: ({ items, error }) =>
      set(({ allowlistError: said }) => ({
        ...(items && { allowlist: items }),
        ...(error !== undefined && { allowlistError: error && (said ?? error) }),
        ...(error && said === null && { allowlist: null }),
      })),
  });

  /** The page's alert says why, in place of an older failure, also when that is known only later. */
  const inAlert = (place: "error" | "allowlistError") => (failure: unknown) => {
    const say = (reason: unknown) => set({ error: null, [place]: ipcErrorMessage(reason) });
    say(failure);
    if (failure instanceof OutcomeUnknownError) {
      failure.outcome.then(() => set({ [place]: null }), say);
    }
    throw failure;
  };

  const send = <Answer>(
    name: string,
    call: () => Promise<Answer>,
    sentence: SentenceFor,
    isDone: (connector: ConnectorRecord | undefined) => boolean = Boolean,
  ) =>
    list
      .change({
        send: call,
        find: (connectors) => {
          const connector = connectors.find((one) => one.name === name);
          return isDone(connector) && ((connector ?? true) as Answer);
        },
      })
      .catch(told(sentence));

  return {
    loadConnectors: list.load,

    addConnector(config: ConnectorConfig): Promise<ConnectorRecord> {
      const { name } = config;
      const { loaded, connectors } = get();
      const isTaken = connectors.some((one) => one.name === name);
      return send(
        name,
        () => api.mcpAddConnector(config),
        (kind) => {
          if (isTaken) return nameTaken(name);
          return kind === "urlNotAllowed" ? FAILED.addForeign : FAILED.add;
        },
        (connector) => connector !== undefined && loaded && !isTaken,
      );
    },
    reconnectConnector: (name: string) =>
      send(name, () => api.mcpReconnectConnector(name), FAILED.reconnect),
    reauthorizeConnector: (name: string) =>
      send(name, () => api.mcpReauthorize(name), FAILED.reauthorize),
    cancelAuthorization: (name: string): Promise<unknown> =>
      send(
        name,
        () => api.mcpCancelAuthorization(name),
        FAILED.cancel,
        (connector) => connector?.status !== "awaiting_authorization",
      ),

    removeConnector: (name: string) =>
      list
        .remove(
          () => api.mcpRemoveConnector(name),
          (connector) => connector.name === name,
        )
        .catch(told((kind) => (kind === "fromPlugin" ? fromPlugin(name) : FAILED.remove)))
        .catch(inAlert("error")),

    loadAllowlist: patterns.load,
    refreshAllowlist: patterns.refresh,
    /** Changes the list as it stands at the HQ by then. */
    changeAllowlist(
      patternsFrom: (patterns: readonly string[]) => readonly string[],
    ): Promise<void> {
      set({ allowlistError: null });
      return patterns
        .rewrite("all", async (stored) => {
          const wanted = patternsFrom(stored);
          await patterns.change({
            send: () => api.mcpSetAllowlist([...wanted]),
            find: (now) => isEqual(now, wanted),
            apply: () => wanted,
          });
        })
        .catch(inAlert("allowlistError"));
    },

    takeStatus({ serverName, status }: ConnectorStatusChange): void {
      list.take((connectors) =>
        connectors.flatMap((connector) => {
          if (connector.name !== serverName || connector.status === status) return connector;
          const { authUrl: _authUrl, error: _error, ...lasting } = connector;
          return status === "removed" ? [] : { ...lasting, status };
        }),
      );
    },
  };
});

/**
 * Follows what the HQ tells of its connectors; the answer ends it. It outlives a switch of the HQ, so it asks
 * for the store's actions anew.
 */
export function followConnectors(): () => void {
  const { getState } = useConnectorsStore;
  const stopStatus = api.onMcpStatusChanged((told) => getState().takeStatus(told));
  const stopEvents = onHqChange(CONNECTOR_EVENTS, () => getState().loadConnectors());
  return () => {
    stopStatus();
    stopEvents();
  };
}

/** The HQ's connectors, read now and kept current while the caller is shown. */
export function useConnectors(): readonly ConnectorRecord[] {
  useEffect(() => {
    useConnectorsStore.getState().loadConnectors();
    return followConnectors();
  }, []);
  return useConnectorsStore((store) => store.connectors);
}

/** It takes the user to make it work. */
export type BrokenConnector = ConnectorRecord & {
  readonly status: "needs_reauth" | "error" | "disconnected";
};

export const isBroken = (connector: ConnectorRecord): connector is BrokenConnector =>
  ["needs_reauth", "error", "disconnected"].includes(connector.status);

export const firstBroken = (
  { config }: AgentRecord,
  connectors: readonly ConnectorRecord[],
): BrokenConnector | undefined =>
  config?.mcpServers
    ?.flatMap((server) => connectors.find(({ name }) => name === server) ?? [])
    .find(isBroken);

/** In a sentence of ours: the HQ's could repeat a secret. */
const told = (sentence: SentenceFor) => (failure: unknown) => {
  if (failure instanceof OutcomeUnknownError) throw failure;
  throw new Error(typeof sentence === "string" ? sentence : sentence(failureKind(failure)));
};

type SentenceFor = string | ((kind: FailureKind | undefined) => string);

const FAILED = {
  refresh: "Could not refresh connectors. Check your HQ connection and try again.",
  add: "Could not add the connector. Check its settings and your HQ connection, then try again.",
  addForeign: "Your URL Allowlist does not allow this URL. Add a pattern for it, then try again.",
  remove: "Could not remove the connector. Check your HQ connection and try again.",
  reconnect: "Could not reconnect the connector. Check your HQ connection and try again.",
  reauthorize: "Could not restart authorization. Check your HQ connection and try again.",
  cancel: "Could not cancel authorization. Check the current status and try again.",
};

const nameTaken = (name: string) =>
  `A connector named "${name}" already exists. Choose another name.`;

const fromPlugin = (name: string) =>
  `The ${name} connector comes from a plugin. To remove it, turn the plugin off in Settings > Plugins.`;
