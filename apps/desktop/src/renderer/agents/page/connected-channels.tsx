import type { ReactNode } from "react";
import type { ChannelRecord } from "../../../shared/integrations.ts";
import { useKeptFresh } from "../../asking/use-kept-fresh.ts";
import { channelsTo, useChannelsStore } from "../../hq-state/channels-store.ts";
import { ReadFailure, Reading } from "../../ui/read-state.tsx";

interface ConnectedChannelsProps {
  agentId: string;
  /** Stands there once it is known that there are none. */
  none: ReactNode;
  /** One entry of the list. */
  children: (channel: ChannelRecord) => ReactNode;
}

/** The channels with a rule that leads to this agent. */
export function ConnectedChannels({ agentId, none, children }: ConnectedChannelsProps) {
  const { channels, loading, error, loadChannels, refreshChannels } = useChannelsStore();
  useKeptFresh(refreshChannels);
  if (channels.length === 0 && loading) return <Reading>Loading…</Reading>;
  if (channels.length === 0 && error !== null) {
    return <ReadFailure onRetry={loadChannels}>The channels did not load.</ReadFailure>;
  }
  const own = channelsTo(channels, agentId);
  return own.length === 0 ? none : <ul className="flex flex-col gap-2">{own.map(children)}</ul>;
}
