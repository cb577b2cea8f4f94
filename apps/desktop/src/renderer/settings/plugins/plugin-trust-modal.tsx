import type { PluginRecord } from "../../../shared/integrations.ts";
import { visibleText } from "../../../shared/visible-text.ts";
import { codeComponentsOf, pluginTitle } from "../../hq-state/plugin-rules.ts";
import { scanWarning } from "../../hq-state/plugin-scans.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { useHqComputer } from "../../hq-state/use-hq-capability.ts";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { Notice } from "../../ui/notice.tsx";

/** Asks before a plugin's code may run. Open while mounted. */
export function PluginTrustModal({
  plugin,
  onClose,
}: {
  plugin: PluginRecord;
  onClose: () => void;
}) {
  const { name, displayName, version, enabled } = plugin;
  const components = codeComponentsOf(plugin);
  const machine = useHqComputer("your machine");
  const warning = scanWarning(name);
  return (
    <ConfirmDialog
      wish={[pluginTitle(plugin), "trusted"]}
      title="Trust plugin"
      closeButton
      description={`${displayName || visibleText(name)}${version ? ` v${version}` : ""}`}
      confirmLabel="Trust Plugin"
      busyLabel="Trusting..."
      look="primary"
      unavailable={enabled ? undefined : "Enable the plugin first"}
      onConfirm={() => usePluginsStore.getState().trust(plugin)}
      onClose={onClose}
    >
      <Notice tone="warn">
        <strong className="block font-semibold">This code will run on {machine}.</strong>
        Only trust plugins from sources you fully understand and trust.
        {warning && <span className="mt-1 block">{warning}</span>}
      </Notice>
      {components.length > 0 ? (
        <div>
          <p>This plugin will activate:</p>
          <ul className="mt-1 list-inside list-disc font-mono text-ink-muted">
            {components.map((kind) => (
              <li key={kind}>{kind}</li>
            ))}
          </ul>
        </div>
      ) : (
        <p>No code components to activate.</p>
      )}
    </ConfirmDialog>
  );
}
