import type { ChannelConfig, ChannelPatch, ChannelRecord } from "../../shared/integrations.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { includes } from "../lib/reuse.ts";
import { holdList } from "./hq-list.ts";

const UNREAD = {
  /** As the HQ last listed them. */
  channels: [] as readonly ChannelRecord[],
  /** The list was read at least once. */
  loaded: false,
  /** A read is running, or none has ended yet. */
  loading: true,
  error: null as string | null,
};

/** Those with a rule that leads to this agent. */
export const channelsTo = (channels: readonly ChannelRecord[], agentId: string): ChannelRecord[] =>
  channels.filter(({ routing }) => routing.some((rule) => rule.agentId === agentId));

/** Whether a messaging app lets everyone write to this agent. */
export const isOpenTo = ({ routing }: ChannelRecord, agentId: string): boolean =>
  routing.some(
    (rule) =>
      rule.agentId === agentId && rule.condition.type === "default" && rule.allowList.length === 0,
  );

/**
 * The messaging apps through which people reach the agents. Its changes reject with the bridge's error; a
 * saved one ends after the read that follows it.
 */
export const useChannelsStore = createHqStoreWith(UNREAD, (set, get) => {
  const { load, refresh, change, remove, rewrite } = holdList<ChannelRecord>({
    read: () => api.channelsList(),
    held: () => get().channels,
    show: ({ items, ...state }) =>
      set({ ...state, ...(items && { channels: items, loaded: true }) }),
  });

  return {
    loadChannels: load,
    refreshChannels: refresh,

    async createChannel(config: ChannelConfig): Promise<void> {
      const isThere = (channels: readonly ChannelRecord[]) =>
        channels.some(({ name }) => name === config.name);
      const wasFree = get().loaded && !isThere(get().channels);
      await change({
        send: () => api.channelsCreate(config),
        find: (channels) => wasFree && isThere(channels),
      });
    },
    /** A patch replaces a whole list, so it is made from the channel as it stands by then. */
    updateChannel: (name: string, patchFor: (channel: ChannelRecord) => ChannelPatch) =>
      rewrite(name, async (channels) => {
        const channel = channels.find((one) => one.name === name);
        if (!channel) {
          load();
          throw new Error("Messaging app not found.");
        }
        const patch = patchFor(channel);
        await change({
          send: () => api.channelsUpdate(name, patch),
          find: (now) => now.some((one) => one.name === name && includes(one, patch)),
          apply: (now) => now.map((one) => (one.name === name ? { ...one, ...patch } : one)),
        });
      }),
    removeChannel: (name: string) =>
      remove(
        () => api.channelsRemove(name),
        (channel) => channel.name === name,
      ),
  };
});
