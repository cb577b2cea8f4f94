import { useEffect } from "react";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { Page } from "../../ui/page.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { InstallPanel } from "./install-panel.tsx";
import { PluginCard } from "./plugin-card.tsx";

export function PluginsScreen() {
  const { records, loaded, loading, error, loadPlugins, refreshPlugins } = usePluginsStore();
  useEffect(() => void loadPlugins(), [loadPlugins]);
  useKeptFresh(refreshPlugins);

  return (
    <Page level={2} title="Plugins" description="Manage installed plugins and contributions">
      <InstallPanel />
      {error && <ReadFailure onRetry={loadPlugins}>{error}</ReadFailure>}
      {!loaded && loading && <Reading>Loading plugins…</Reading>}
      {loaded && records.length === 0 && !error && (
        <p className="text-ink-muted">No plugins installed yet.</p>
      )}
      <div data-list className="contents">
        {records.map((plugin) => (
          <PluginCard key={plugin.name} plugin={plugin} />
        ))}
      </div>
    </Page>
  );
}
