import { useEffect, useEffectEvent, useState } from "react";
import type { ConnectorConfig, ConnectorRecord } from "../../../shared/integrations.ts";
import { createLatest } from "../../../shared/latest.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { untilKnown } from "../../asking/outcome-unknown.ts";
import { useToastIfLeft } from "../../asking/use-refusal.ts";
import { useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { useConnectorAuthorization } from "./use-connector-authorization.ts";

export type ConnectorFlows = ReturnType<typeof useConnectorFlows>;

interface PageState {
  /** Whom the open dialog is for: a connector that is being added, or one that was there before. */
  readonly dialog: "new" | "existing" | null;
  readonly busyAction: "connect" | "cancel" | null;
  readonly actionError: string | null;
  /** The connector that did not connect, for which the error stands. */
  readonly unconnected: string | null;
}

const AT_REST: PageState = {
  dialog: null,
  busyAction: null,
  actionError: null,
  unconnected: null,
};

const NO_LINK_AFTER_ADD =
  "The connector was added, but its authorization link is unavailable. Close this dialog and check its status; cancel a pending request before re-authorizing.";
const NO_LINK =
  "Authorization link is unavailable. Check its status; cancel a pending request before re-authorizing.";
const NOT_CONNECTED = "The connector did not connect. Try re-authorizing or reconnecting it.";

const store = useConnectorsStore.getState;
const reload = () => void store().loadConnectors();

/** Adding, connecting and authorizing. One flow runs at a time: the next one drops its answer. */
export function useConnectorFlows() {
  const [state, setState] = useState(AT_REST);
  const [latest] = useState(createLatest);
  const sayIfLeft = useToastIfLeft();
  const authorization = useConnectorAuthorization(() => {
    close();
    reload();
  }, reload);

  /** Answers a test of whether the page is still at this step. */
  function step(next: Partial<PageState>): () => boolean {
    setState({ ...AT_REST, ...next });
    sayIfLeft(next.actionError ?? null);
    return latest.begin().isLast;
  }

  const tell = (isCurrent: () => boolean) => (actionError: string) => {
    if (isCurrent()) setState((now) => ({ ...now, actionError }));
  };

  function close() {
    step({});
    authorization.stop();
  }

  function showAuthorization(name: string, authUrl: string, dialog: "new" | "existing") {
    step({ dialog });
    authorization.start(name, authUrl);
  }

  /** Rejects with what the form is to say, and lets it `say` why it takes longer. */
  async function add(config: ConnectorConfig, say: (reason: string) => void) {
    const isCurrent = step({ dialog: "new" });
    const { status, authUrl } = await untilKnown(store().addConnector(config), say);
    if (!isCurrent()) return;
    if (status !== "awaiting_authorization") return close();
    if (!authUrl) throw new Error(NO_LINK_AFTER_ADD);
    showAuthorization(config.name, authUrl, "new");
  }

  async function connect(name: string, how: "reconnectConnector" | "reauthorizeConnector") {
    const isCurrent = step({ busyAction: "connect" });
    try {
      const { status, authUrl } = await untilKnown(store()[how](name), tell(isCurrent));
      if (!isCurrent()) return;
      if (status === "connected" || status === "reconnecting") close();
      else if (status !== "awaiting_authorization")
        step({ actionError: NOT_CONNECTED, unconnected: name });
      else if (authUrl) showAuthorization(name, authUrl, "existing");
      else step({ actionError: NO_LINK });
    } catch (failure) {
      if (isCurrent()) step({ actionError: ipcErrorMessage(failure), unconnected: name });
    }
  }

  function resume({ name, authUrl }: ConnectorRecord) {
    if (authUrl) return showAuthorization(name, authUrl, "existing");
    close();
    reload();
  }

  async function cancel(name: string) {
    const { dialog } = state;
    const isCurrent = step({ dialog, busyAction: "cancel" });
    authorization.pause();
    try {
      await untilKnown(store().cancelAuthorization(name), tell(isCurrent));
      if (isCurrent()) close();
    } catch (failure) {
      if (!isCurrent()) return;
      step({ dialog, actionError: ipcErrorMessage(failure) });
      reload();
    }
  }

  const clearError = () => setState((current) => ({ ...current, actionError: null }));

  // When its server is back, the connector may connect by itself.
  const { unconnected } = state;
  const onConnected = useEffectEvent(clearError);
  useEffect(() => {
    const isConnected = ({ connectors }: Pick<ReturnType<typeof store>, "connectors">) =>
      connectors.some(({ name, status }) => name === unconnected && status === "connected");
    return useConnectorsStore.subscribe((now, before) => {
      if (isConnected(now) && !isConnected(before)) onConnected();
    });
  }, [unconnected]);

  return {
    ...state,
    attempt: authorization.attempt,
    openForm: () => void step({ dialog: "new" }),
    close,
    add,
    connect,
    resume,
    cancel,
    clearError,
    checkAgain() {
      clearError();
      authorization.retry();
    },
  };
}
