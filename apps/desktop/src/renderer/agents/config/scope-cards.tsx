import { useEffect } from "react";
import type { ConnectorStatus } from "../../../shared/integrations.ts";
import { useConnectors, useConnectorsStore } from "../../hq-state/connectors-store.ts";
import { pluginTitle } from "../../hq-state/plugin-rules.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { sortProviders } from "../../providers/provider-catalog.ts";
import { useRuntimeProviders } from "../../providers/use-runtime-providers.ts";
import { HealthDot, type HealthState } from "../../ui/health-dot.tsx";
import type { CardPlace } from "./card-place.ts";
import { GetSomeFirst, ScopeCard } from "./scope-card.tsx";
import { type Assignments, useAssignments } from "./use-assignments.ts";

/** All other states count as disconnected: an agent can't use a connector that waits for a sign-in. */
const HEALTH: Partial<Record<ConnectorStatus, HealthState>> = {
  connected: "connected",
  reconnecting: "connecting",
};

export function ConnectorsCard({ place }: { place: CardPlace }) {
  const assigned = useAssignments(place.agent, "mcpServers");
  const connectors = useConnectors();
  const { loaded, error, loadConnectors: load } = useConnectorsStore();
  const isGone = (name: string) => loaded && connectors.every((one) => one.name !== name);
  const count = assigned.list?.filter((name) => !isGone(name)).length;
  const options = connectors.map(({ name, tools }) => ({
    value: name,
    label: `${name} (${tools.length} tools)`,
  }));
  return (
    <ScopeCard
      place={place}
      title="Connectors"
      summary={count ? `${count} connected` : "No connectors assigned"}
      assigned={assigned}
      chipOf={(name) => {
        const known = connectors.find((connector) => connector.name === name);
        const icon = known && <HealthDot health={HEALTH[known.status] ?? "disconnected"} />;
        const text = isGone(name) ? `${name} (removed)` : name;
        return { text, icon, removeLabel: `Remove ${name}` };
      }}
      pool={{ options, loaded, error, load }}
      placeholder="Add connector..."
      nothingToOffer={
        !count && (
          <GetSomeFirst text="No connectors available." link="Add connectors" page="connectors" />
        )
      }
    />
  );
}

export function PluginsCard({ place }: { place: CardPlace }) {
  const assigned = useAssignments(place.agent, "plugins");
  const { records, loaded, error, loadPlugins: load } = usePluginsStore();
  useEffect(() => {
    load();
  }, [load]);
  const count = assigned.list?.length;
  const options = records
    .filter(({ status }) => status === "loaded")
    .map((plugin) => ({ value: plugin.name, label: pluginTitle(plugin) }));
  return (
    <ScopeCard
      place={place}
      title="Plugins"
      summary={count ? `${count} selected` : "All plugins (default)"}
      assigned={assigned}
      chipOf={(name) => {
        const known = records.find((plugin) => plugin.name === name);
        const text = known ? pluginTitle(known) : name;
        return { text, removeLabel: `Remove ${text}` };
      }}
      meaning={
        <p className="text-ink-muted">
          All plugins (default). This agent sees every loaded plugin. Select plugins below to scope
          it to a subset.
        </p>
      }
      pool={{ options, loaded, error, load }}
      placeholder="Add plugin..."
      nothingToOffer={
        records.length === 0 && (
          <GetSomeFirst text="No plugins installed." link="Manage plugins" page="plugins" />
        )
      }
    />
  );
}

export function ProvidersCard({ place, assigned }: { place: CardPlace; assigned: Assignments }) {
  const { providers, loading, error, refetch: load } = useRuntimeProviders();
  const options = sortProviders(providers).map(({ id, label }) => ({ value: id, label }));
  const count = assigned.list?.length;
  const isBlocked = count === 0;
  const withNone = isBlocked ? "No providers (agent blocked)" : "All providers (default)";
  return (
    <ScopeCard
      place={place}
      title="Providers"
      summary={count ? `${count} selected` : withNone}
      assigned={assigned}
      chipOf={(id) => ({
        text: options.find(({ value }) => value === id)?.label ?? id,
        removeLabel: `Remove ${id}`,
      })}
      meaning={
        isBlocked ? (
          <p className="text-bad">
            No providers (agent blocked). This agent's allow-list is empty (set via the API), so it
            cannot use any provider and no model will resolve. Select a provider below to unblock
            it.
          </p>
        ) : (
          <p className="text-ink-muted">
            All providers (default). This agent can use every provider. Select providers below to
            scope it to a subset — the model dropdown filters to match.
          </p>
        )
      }
      pool={{ options, loaded: !loading && error === null, error, load }}
      placeholder="Add provider..."
      nothingToOffer={
        options.length === 0 && (
          <GetSomeFirst text="No providers available." link="Add providers" page="ai-providers" />
        )
      }
    />
  );
}
