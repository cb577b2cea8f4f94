import type { PluginRecord } from "../../../shared/integrations.ts";
import { visibleText } from "../../../shared/visible-text.ts";
import { codeComponentsOf, pluginTitle } from "../../hq-state/plugin-rules.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { useWrite } from "../../lib/use-write.ts";
import { Button } from "../../ui/button.tsx";
import { Dialog } from "../../ui/dialog.tsx";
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
  const {
    busy: submitting,
    failure,
    run,
  } = useWrite(`${pluginTitle(plugin)} could not be trusted`);
  const components = codeComponentsOf(plugin);
  const trust = () =>
    run(() => usePluginsStore.getState().setState(name, { trusted: true }), onClose);

  return (
    <Dialog
      open
      // A yes that is on its way can't be cancelled any more.
      onOpenChange={() => submitting || onClose()}
      closeButton
      title="Trust plugin"
      description={`${displayName || visibleText(name)}${version ? ` v${version}` : ""}`}
      actions={
        <>
          <Button disabled={submitting} onClick={onClose}>
            Cancel
          </Button>
          <Button
            look="primary"
            busy={submitting}
            disabled={!enabled}
            title={enabled ? undefined : "Enable the plugin first"}
            onClick={trust}
          >
            {submitting ? "Trusting..." : "Trust Plugin"}
          </Button>
        </>
      }
    >
      <Notice tone="warn">
        <strong className="block font-semibold">This code will run on your machine.</strong>
        Only trust plugins from sources you fully understand and trust.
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
      {failure && (
        <Notice tone="bad" role="alert">
          {failure}
        </Notice>
      )}
    </Dialog>
  );
}
