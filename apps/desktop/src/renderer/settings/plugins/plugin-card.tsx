import { useId, useState } from "react";
import type { PluginPatch, PluginRecord } from "../../../shared/integrations.ts";
import { useWrite } from "../../asking/use-write.ts";
import { keepHeight } from "../../hands/what-goes.ts";
import { isBuiltin, needsTrust, pluginControls, pluginTitle } from "../../hq-state/plugin-rules.ts";
import { usePluginsStore } from "../../hq-state/plugins-store.ts";
import { useHqComputer } from "../../hq-state/use-hq-capability.ts";
import { Badge } from "../../ui/badge.tsx";
import { Button } from "../../ui/button.tsx";
import { Card } from "../../ui/card.tsx";
import { ConfirmDialog } from "../../ui/confirm-dialog.tsx";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import type { Tone } from "../../ui/notice.tsx";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { PluginTrustModal } from "./plugin-trust-modal.tsx";

const STATUSES = new Map<string, { text: string; tone: Tone }>([
  ["loaded", { text: "Loaded", tone: "good" }],
  ["disabled", { text: "Disabled", tone: "neutral" }],
  ["error", { text: "Error", tone: "bad" }],
]);

export function PluginCard({ plugin }: { plugin: PluginRecord }) {
  const { name, version, description, enabled, trusted } = plugin;
  const [dialog, setDialog] = useState<"trust" | "remove" | null>(null);
  /** Its button shows that it runs. */
  const [asked, setAsked] = useState<object>({});
  const { busy, failure, run } = useWrite([pluginTitle(plugin), "changed"]);
  const titleId = useId();
  const machine = useHqComputer("your machine");
  const controls = pluginControls(plugin);
  const status = STATUSES.get(plugin.status);
  const closeDialog = () => setDialog(null);

  function change(next: PluginPatch) {
    setAsked(next);
    const { setState } = usePluginsStore.getState();
    run(
      () => setState(name, next),
      () => {
        const changed = usePluginsStore.getState().records.find((one) => one.name === name);
        // Over another question, a click that was meant for that one would trust the plugin.
        const isFree = document.querySelector("[role=dialog]") === null;
        if ("enabled" in next && changed && needsTrust(changed) && isFree) setDialog("trust");
      },
    );
  }

  return (
    <Card ref={keepHeight} labelledBy={titleId} className="wrap-anywhere flex flex-col gap-3">
      <div className="flex @xl:flex-row flex-col items-start gap-x-4 gap-y-3">
        <div className="flex min-w-0 flex-1 flex-col gap-1.5">
          <div className="flex flex-wrap items-center gap-x-2 gap-y-1">
            <SectionHeading as="h3" id={titleId}>
              {pluginTitle(plugin)}
            </SectionHeading>
            {version && <span className="text-ink-faint text-small">v{version}</span>}
            {isBuiltin(plugin) && <Badge>Built-in</Badge>}
            {status && <Badge tone={status.tone}>{status.text}</Badge>}
          </div>
          {description && <p className="text-ink-muted">{description}</p>}
          {plugin.failure && <p className="text-bad">{plugin.failure}</p>}
          {needsTrust(plugin) && (
            <p className="text-warn">
              Not trusted. Its code components do not run until you trust it.
            </p>
          )}
          <Contributions plugin={plugin} />
        </div>
        <div className="@xl:-my-1 flex flex-wrap gap-2 empty:hidden">
          {controls.toggle && (
            <Button
              size="small"
              busy={busy && "enabled" in asked}
              disabled={busy}
              onClick={() => change({ enabled: !enabled })}
            >
              {enabled ? "Disable" : "Enable"}
            </Button>
          )}
          {controls.trust && (
            <Button
              size="small"
              busy={busy && "trusted" in asked}
              disabled={busy}
              onClick={() => (trusted ? change({ trusted: false }) : setDialog("trust"))}
            >
              {trusted ? "Revoke trust" : "Trust"}
            </Button>
          )}
          {controls.remove && (
            <Button size="small" look="quiet" disabled={busy} onClick={() => setDialog("remove")}>
              Remove
            </Button>
          )}
        </div>
      </div>
      <FailureNotice>{failure}</FailureNotice>
      {dialog === "trust" && <PluginTrustModal plugin={plugin} onClose={closeDialog} />}
      {dialog === "remove" && (
        <ConfirmDialog
          wish={[pluginTitle(plugin), "removed"]}
          title="Remove plugin?"
          description={pluginTitle(plugin)}
          confirmLabel="Remove"
          onConfirm={() => usePluginsStore.getState().remove(name)}
          onClose={closeDialog}
        >
          <p>This will delete the plugin directory from {machine}.</p>
        </ConfirmDialog>
      )}
    </Card>
  );
}

function Contributions({ plugin: { activated, noop } }: { plugin: PluginRecord }) {
  if (activated.length + noop.length === 0) return null;
  return (
    <p className="mt-1 flex flex-wrap items-center gap-1.5 text-ink-faint text-small">
      Contributions:
      {activated.map((kind) => (
        <Badge key={kind} tone="accent" title="In effect">
          {kind}
        </Badge>
      ))}
      {noop.map((kind) => (
        <Badge key={kind} title="Not in effect">
          <s>{kind}</s>
        </Badge>
      ))}
    </p>
  );
}
