import { Link } from "@tanstack/react-router";
import { MessageSquare, Plus } from "lucide-react";
import { useEffect, useState } from "react";
import { type ChannelRecord, MESSAGING_ADAPTERS } from "../../../shared/integrations.ts";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { useChannelsStore } from "../../hq-state/channels-store.ts";
import { APP_CHOICES, PlatformIcon } from "../../integrations/messaging-app.tsx";
import { Button } from "../../ui/button.tsx";
import { EmptyState } from "../../ui/empty-state.tsx";
import { Page } from "../../ui/page.tsx";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { plural } from "../../words/plural.ts";
import { ConnectionBadge, useConnectedAgents } from "./connected-agents.tsx";

const gridClass = "grid @lg:grid-cols-2 grid-cols-1 gap-3";
const tileClass =
  "flex items-center gap-3 rounded-card bg-panel p-4 ring-1 ring-line ring-inset transition-colors duration-100 hover:bg-raised hover:ring-line-strong";

export function MessagingApps() {
  const { channels, loaded, loading, error, loadChannels, refreshChannels } = useChannelsStore();
  const [isChoosing, setChoosing] = useState(false);
  useEffect(() => void loadChannels(), [loadChannels]);
  useKeptFresh(refreshChannels);

  const connect = (
    <Button look="primary" aria-expanded={isChoosing} onClick={() => setChoosing(!isChoosing)}>
      <Plus />
      Connect app
    </Button>
  );
  return (
    <Page level={2} title="Messaging Apps" actions={connect}>
      {isChoosing && <AppChooser />}
      <SectionHeading as="h3">Connected platforms</SectionHeading>
      {error !== null && (
        <ReadFailure onRetry={loadChannels}>Could not load messaging apps. {error}</ReadFailure>
      )}
      {!loaded && loading && <Reading>Loading…</Reading>}
      {loaded && channels.length === 0 && error === null ? (
        <EmptyState framed icon={MessageSquare} title="No messaging apps connected yet">
          Connect Telegram or WhatsApp so people can message your agents. Click Connect app to
          start.
        </EmptyState>
      ) : (
        <div className={gridClass}>
          {channels.map((channel) => (
            <ChannelCard key={channel.name} channel={channel} />
          ))}
        </div>
      )}
    </Page>
  );
}

function AppChooser() {
  return (
    <section aria-label="Choose an app" className="mb-2 flex animate-appear flex-col gap-4">
      <SectionHeading as="h3">Choose an app</SectionHeading>
      <div className={gridClass}>
        {MESSAGING_ADAPTERS.map((type) => {
          const { route, name, hint } = APP_CHOICES[type];
          return (
            <Link key={type} to={route} className={tileClass}>
              <PlatformIcon type={type} />
              <span>
                <span className="block font-semibold">{name}</span>
                <span className="text-ink-muted text-small">{hint}</span>
              </span>
            </Link>
          );
        })}
      </div>
    </section>
  );
}

function ChannelCard({ channel }: { channel: ChannelRecord }) {
  const { count } = useConnectedAgents(channel);
  return (
    <Link to="/settings/messaging-apps/$id" params={{ id: channel.name }} className={tileClass}>
      <PlatformIcon type={channel.adapter} />
      <span className="min-w-0 flex-1">
        <span className="block truncate font-semibold">{channel.name}</span>
        <span className="text-ink-muted text-small">{plural(count, "agent")} connected</span>
      </span>
      <ConnectionBadge channel={channel} />
    </Link>
  );
}
