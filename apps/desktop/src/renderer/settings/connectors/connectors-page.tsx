import { useLocation, useNavigate } from "@tanstack/react-router";
import { Cable, Plus } from "lucide-react";
import { useEffect, useRef } from "react";
import { useConnectedAccountsStore } from "../../hq-state/connected-accounts-store.ts";
import { useConnectors, useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { useHqCapability } from "../../hq-state/use-hq-capability.ts";
import { Button } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { InSight } from "../../ui/in-sight.tsx";
import { Page } from "../../ui/page.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { AddConnectorModal } from "./add-connector-modal.tsx";
import { AllowlistSection } from "./allowlist-section.tsx";
import { ConnectedAccountsSection } from "./connected-accounts-section.tsx";
import { ConnectorCard } from "./connector-card.tsx";
import { type ConnectorFlows, useConnectorFlows } from "./use-connector-flows.ts";

export function ConnectorsPage() {
  const store = useConnectorsStore();
  const connectors = useConnectors();
  const hasAccounts = useHqCapability("accounts-v1");
  const areAccountsRead = useConnectedAccountsStore(
    ({ snapshot, missing, readError }) => snapshot !== null || missing || readError !== null,
  );
  const flows = useConnectorFlows();
  const failure = flows.actionError ?? store.error ?? store.allowlistError;

  useAuthorizationOnArrival(flows);

  const refresh = () => {
    flows.clearError();
    store.loadConnectors();
    store.loadAllowlist();
  };

  return (
    <Page
      level={2}
      title="Connectors (MCP)"
      description="Connect MCP servers to give your agents extra tools."
      actions={
        <Button look="primary" disabled={flows.dialog !== null} onClick={flows.openForm}>
          <Plus aria-hidden="true" />
          Add Connector
        </Button>
      }
    >
      {hasAccounts && <ConnectedAccountsSection />}
      {/* The accounts above would push it down just as somebody presses a button. */}
      <div hidden={hasAccounts && !areAccountsRead} className="flex flex-col gap-3">
        {hasAccounts && (
          <SectionHeading as="h3" className="mt-2">
            MCP servers
          </SectionHeading>
        )}
        {failure && !flows.dialog && (
          <InSight>
            <ReadFailure retryLabel="Refresh connectors" onRetry={refresh}>
              {failure}
            </ReadFailure>
          </InSight>
        )}
        {!store.loaded && store.loading && <Reading>Loading connectors...</Reading>}
        {store.loaded && connectors.length === 0 && !store.error && (
          <EmptyState framed icon={Cable} title="No connectors configured." titleAs="p">
            Add MCP servers to give your agents access to external tools and services.
          </EmptyState>
        )}
        <div data-list className="contents">
          {connectors.map((connector) => (
            <ConnectorCard
              key={connector.name}
              connector={connector}
              heading={hasAccounts ? "h4" : "h3"}
              flows={flows}
            />
          ))}
        </div>
        <AllowlistSection onWrite={flows.clearError} />
      </div>
      {flows.dialog && <AddConnectorModal flows={flows} />}
    </Page>
  );
}

/** A sign-in that was started in a chat goes on here at once. */
function useAuthorizationOnArrival({ resume }: ConnectorFlows) {
  const wanted = useLocation({ select: ({ state }) => state.authorizeConnector });
  const connector = useConnectorsStore(({ connectors }) =>
    connectors.find(({ name, authUrl }) => name === wanted && authUrl),
  );
  const wasShown = useRef(false);
  const navigate = useNavigate();
  useEffect(() => {
    if (!connector || wasShown.current) return;
    wasShown.current = true;
    resume(connector);
    // Left in the history, the wish would open it again at each return.
    void navigate({ to: "/settings/connectors", replace: true });
  }, [connector, resume, navigate]);
}
