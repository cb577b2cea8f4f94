/*
 * Draws one connector with its health, transport, errors, users and tools, together with the
 * buttons that fit its status. Signing in, reconnecting and cancelling go through the shared
 * `flows`, while removal is a write of the card's own against the connectors store. A connector
 * that comes from a plugin shows neither its users nor a Remove button, because it goes away with
 * the plugin.
 */
import { Link } from "@tanstack/react-router";
import { RefreshCw, Trash2 } from "lucide-react";
import { useId, useRef } from "react";
import type {
  ConnectorRecord,
  ConnectorStatus,
  ConnectorTransport,
} from "../../../shared/integrations.ts";
import { visibleText } from "../../../shared/visible-text.ts";
import { useWrite } from "../../asking/use-write.ts";
import { agentListStatus, useAgentsStore } from "../../hq-state/agents-store.ts";
import { useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { HealthDot, type HealthState } from "../../ui/health-dot.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { listInWords } from "../../words/list-in-words.ts";
import type { ConnectorFlows } from "./use-connector-flows.ts";

interface ConnectorCardProps {
  connector: ConnectorRecord;
  heading: "h3" | "h4";
  flows: ConnectorFlows;
}

export function ConnectorCard({ connector, heading, flows }: ConnectorCardProps) {
  // Tool names are shown without the connector's prefix. For a connector "github", the tool
  // "github__search" appears as "search": the slice drops the six letters and the two underscores.
  // A tool without that exact prefix keeps its full name.
  const { name, transport, status, error, tools, plugin } = connector;
  const titleId = useId();
  return (
    <Card labelledBy={titleId} className="wrap-anywhere flex flex-col gap-2">
      <header className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <div className="min-w-0 flex-1 basis-48">
          <div className="flex items-center gap-2">
            <HealthDot health={connectorHealthStatus(status)} />
            <SectionHeading as={heading} id={titleId}>
              {visibleText(name)}
            </SectionHeading>
            <Badge>{transportLabel(transport.type)}</Badge>
          </div>
          <p className="mt-0.5 font-mono text-ink-faint text-small">{transportDesc(transport)}</p>
        </div>
        <Controls connector={connector} flows={flows} />
      </header>
      {plugin && (
        <p className="text-ink-muted text-small">
          From the {plugin} plugin. To remove it, turn the plugin off in Settings &gt; Plugins.
        </p>
      )}
      {status === "awaiting_authorization" && (
        <p className="text-small text-warn">Waiting for authorization</p>
      )}
      {error && <p className="text-bad text-small">{error}</p>}
      {!plugin && <Users name={name} />}
      {tools.length > 0 && (
        <ul
          aria-label="Tools"
          className="flex max-h-55 flex-wrap gap-1.5 overflow-y-auto rounded-control"
        >
          {tools.map((tool) => (
            <li key={tool} title={shortName(tool, name)} className="flex max-w-full font-mono">
              <Badge>
                <span className="truncate">{shortName(tool, name)}</span>
              </Badge>
            </li>
          ))}
        </ul>
      )}
    </Card>
  );
}

/** Agents get the tools of a connector only when it is assigned to them. */
function Users({ name }: { name: string }) {
  // Until the agent list is ready nothing is rendered, because an empty list would otherwise read
  // as "No agent uses this connector yet".
  const isKnown = useAgentsStore((state) => agentListStatus(state) === "ready");
  const agents = useAgentsStore((state) => state.agents);
  // The assignment is by exact connector name. Agents without a config or without `mcpServers`
  // give undefined here and are left out.
  const users = agents.filter(({ config }) => config?.mcpServers?.includes(name));
  return (
    isKnown && (
      <p className="text-ink-muted text-small">
        {users.length > 0 ? (
          `Used by ${listInWords(users.map((agent) => agent.name))}.`
        ) : (
          <>
            No agent uses this connector yet. Assign it in{" "}
            <Link to="/agents" className="underline">
              an agent's configuration
            </Link>
            .
          </>
        )}
      </p>
    )
  );
}

function Controls({ connector, flows }: Omit<ConnectorCardProps, "heading">) {
  const { name, status, authUrl, plugin } = connector;
  // Chooses what the sign-in button does: resume the attempt under way, or start a new
  // authorization when the status is "needs_reauth". A waiting connector with no `authUrl` has no
  // page to open yet, so its label is "Check status".
  const isWaiting = status === "awaiting_authorization";
  const signIn = useRef<HTMLButtonElement>(null);
  const { busy: isRemoving, run } = useWrite([name, "removed"]);
  // `busyAction` and `dialog` belong to the flows, not to this connector, so an action on one card
  // disables the controls of the others that share them. `isRemoving` concerns this card alone.
  const disabled = flows.busyAction !== null || flows.dialog !== null || isRemoving;

  // Reports through `run`, so `isRemoving` holds the controls back while the removal is under way.
  function remove() {
    // The page's alert says why it failed, once it says nothing older.
    flows.clearError();
    return run(() => useConnectorsStore.getState().removeConnector(name));
  }
  function cancel() {
    // The pressed button goes once the authorization is cancelled.
    signIn.current?.focus();
    // Not awaited: the card follows from the connector's status, and nothing here depends on the
    // result.
    void flows.cancel(name);
  }

  return (
    <div className="flex flex-wrap items-center gap-1">
      {isWaiting || status === "needs_reauth" ? (
        // One button for both, so that the keyboard is still there after the dialog.
        <Button
          ref={signIn}
          size="small"
          disabled={disabled}
          onClick={() =>
            isWaiting ? flows.resume(connector) : flows.connect(name, "reauthorizeConnector")
          }
        >
          {isWaiting ? (authUrl ? "Continue authorization" : "Check status") : "Re-authorize"}
        </Button>
      ) : (
        <IconButton
          label="Reconnect"
          disabled={disabled}
          onClick={() => flows.connect(name, "reconnectConnector")}
        >
          <RefreshCw />
        </IconButton>
      )}
      {isWaiting && (
        <Button size="small" look="quiet" disabled={disabled} onClick={cancel}>
          Cancel authorization
        </Button>
      )}
      {!plugin && (
        <IconButton label="Remove" disabled={disabled} onClick={remove}>
          <Trash2 />
        </IconButton>
      )}
    </div>
  );
}

/**
 * Two statuses are health states under the same name and pass through. "reconnecting" and
 * "awaiting_authorization" both become "connecting", and whatever remains, including a status
 * added later, counts as "disconnected".
 */
function connectorHealthStatus(status: ConnectorStatus): HealthState {
  if (status === "connected" || status === "needs_reauth") return status;
  const isOnItsWay = status === "reconnecting" || status === "awaiting_authorization";
  return isOnItsWay ? "connecting" : "disconnected";
}

/** Either name may hold the very signs that part them. */
const shortName = (tool: string, connector: string): string =>
  tool.startsWith(`${connector}__`) ? tool.slice(connector.length + 2) : tool;

/**
 * A Map with string keys, so that a type outside the list can be looked up too and simply gives
 * undefined.
 */
const TRANSPORTS = new Map([
  ["streamable-http", "HTTP"],
  ["sse", "SSE"],
  ["stdio", "Command"],
]);

/**
 * An unlisted type is shown under its raw name instead of leaving the badge empty.
 */
const transportLabel = (type: string) => TRANSPORTS.get(type) ?? type;

/**
 * A non-empty URL wins. Otherwise the command and its arguments are joined by spaces, so "npx"
 * with ["-y", "server"] reads "npx -y server"; the quoting of an argument that contains spaces is
 * not shown. A transport with neither gives an empty line.
 */
function transportDesc(transport: ConnectorTransport): string {
  if ("url" in transport && transport.url) return transport.url;
  return "command" in transport ? [transport.command, ...(transport.args ?? [])].join(" ") : "";
}
