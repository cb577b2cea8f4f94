import { Link, useNavigate, useParams } from "@tanstack/react-router";
import { ArrowLeft, Trash2 } from "lucide-react";
import { useEffect, useState } from "react";
import type { ChannelRecord } from "../../../../shared/integrations.ts";
import { visibleText } from "../../../../shared/visible-text.ts";
import { ipcErrorMessage } from "../../../asking/ipc-error.ts";
import { untilKnown } from "../../../asking/outcome-unknown.ts";
import { useIsShown } from "../../../asking/use-is-shown.ts";
import { useKeptFresh } from "../../../asking/use-kept-fresh.ts";
import { useAgentsStore } from "../../../hq-state/agents-store.ts";
import { useChannelsStore } from "../../../hq-state/channels-store.ts";
import { appName, PlatformIcon } from "../../../integrations/messaging-app.tsx";
import { buttonClass } from "../../../ui/button.tsx";
import { TitledCard } from "../../../ui/card.tsx";
import { ConfirmDialog } from "../../../ui/confirm-dialog.tsx";
import { cx } from "../../../ui/cx.ts";
import { IconButton } from "../../../ui/icon-button.tsx";
import { linkClass } from "../../../ui/link-button.tsx";
import { Page } from "../../../ui/page.tsx";
import { ReadFailure } from "../../../ui/read-state.tsx";
import { localDate } from "../../../words/times.ts";
import { Fact, Facts } from "../../card-parts.tsx";
import { ConnectionBadge } from "../connected-agents.tsx";
import { BlockList } from "./block-list.tsx";
import { Rules } from "./rules.tsx";

export function MessagingAppDetail() {
  const { id } = useParams({ from: "/settings/messaging-apps/$id" });
  return <ChannelPage key={id} name={id} />;
}

function ChannelPage({ name }: { name: string }) {
  const { channels, loading, error, loadChannels, refreshChannels, removeChannel } =
    useChannelsStore();
  const loadAgents = useAgentsStore((store) => store.loadAgents);
  const navigate = useNavigate();
  // The dialog outlives its channel: the list is read again before the deletion ends.
  const [doomed, setDoomed] = useState<ChannelRecord | null>(null);
  const isShown = useIsShown();

  useEffect(() => {
    void loadChannels();
    void loadAgents();
  }, [loadChannels, loadAgents]);
  useKeptFresh(refreshChannels);

  async function remove() {
    const removing = removeChannel(name);
    // When the answer is lost, the outcome is known only after the dialog has said so.
    const leaving = untilKnown(removing, () => {}).then(
      () => (isShown() ? navigate({ to: "/settings/messaging-apps" }) : undefined),
      () => {},
    );
    await removing;
    await leaving;
  }

  const channel = channels.find((one) => one.name === name) ?? doomed;
  const readFailure = error !== null && (
    <ReadFailure onRetry={loadChannels}>Could not load this messaging app. {error}</ReadFailure>
  );
  if (!channel) {
    if (loading) return null;
    return (
      <div className="m-auto flex max-w-lg flex-col items-center gap-4 p-5">
        {readFailure || <p className="text-body text-ink-muted">Messaging app not found.</p>}
        <Link to="/settings/messaging-apps" className={linkClass}>
          ← Back to Messaging Apps
        </Link>
      </div>
    );
  }

  const app = appName(channel.adapter);
  return (
    <Page
      level={2}
      title={
        <>
          {name} <span className="block font-normal text-ink-muted text-small">{app} Bot</span>
        </>
      }
      leading={
        <>
          <Link
            to="/settings/messaging-apps"
            aria-label="Back to Messaging Apps"
            className={cx(buttonClass("quiet"), "-mx-2")}
          >
            <ArrowLeft />
          </Link>
          <PlatformIcon type={channel.adapter} />
        </>
      }
      actions={
        <>
          <IconButton label="Delete channel" onClick={() => setDoomed(channel)}>
            <Trash2 />
          </IconButton>
          <ConnectionBadge channel={channel} />
        </>
      }
    >
      {readFailure}
      <TitledCard level={3} title="Connection details">
        <Facts>
          <Fact term="Type">{app}</Fact>
          <Fact term="Registered">{localDate(channel.registeredAt)}</Fact>
          <Fact term="Routing rules">{channel.routing.length}</Fact>
        </Facts>
      </TitledCard>
      <BlockList channel={channel} />
      <Rules channel={channel} />
      {doomed && (
        <ConfirmDialog
          wish={[name, "deleted"]}
          title={`Delete ${visibleText(name)}?`}
          description={`This will permanently delete this ${app} connection.`}
          confirmLabel="Delete"
          busyLabel="Deleting…"
          onConfirm={remove}
          failureText={(failure) => `Could not delete ${name}. ${ipcErrorMessage(failure)}`}
          onClose={() => setDoomed(null)}
        />
      )}
    </Page>
  );
}
