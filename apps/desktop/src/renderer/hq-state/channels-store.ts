import type { ChannelConfig, ChannelPatch, ChannelRecord } from "../../shared/integrations.ts";
import { api } from "../lib/bridge.ts";
import { plainError } from "../lib/ipc-error.ts";
import { reuseList } from "../lib/reuse.ts";
import { createHqStore } from "./hq-store.ts";

interface ChannelsStore {
  /** As the HQ last listed them. */
  readonly channels: readonly ChannelRecord[];
  /** A read is running, or none has ended yet. */
  readonly loading: boolean;
  readonly error: string | null;
  /** Only the newest read counts; after a failed one the list stays as it was. */
  loadChannels(): Promise<void>;
  /** The changes reject with the bridge's error; a saved one ends after the read that follows it. */
  createChannel(config: ChannelConfig): Promise<void>;
  /**
   * A patch replaces a whole list, and one made from an old list would undo what came since. So it
   * is made when its turn has come, from a channel that isn't known to be out of date.
   */
  updateChannel(name: string, patchFor: (channel: ChannelRecord) => ChannelPatch): Promise<void>;
  removeChannel(name: string): Promise<void>;
}

/** The messaging apps through which people reach the agents. */
export const useChannelsStore = createHqStore<ChannelsStore>((set, get) => {
  let newest = 0;
  let newestRead = Promise.resolve();
  /** The last read that began before a write ended: it may not know of that write. */
  let outdated = 0;
  let lastWrite: Promise<unknown> = Promise.resolve();

  function loadChannels(): Promise<void> {
    newest += 1;
    newestRead = read(newest);
    return newestRead;
  }

  async function read(own: number): Promise<void> {
    set({ loading: true, error: null });
    try {
      const channels = await api().channelsList();
      if (own === newest) set({ channels: reuseList(get().channels, channels), loading: false });
    } catch (error) {
      if (own === newest) set({ loading: false, error: plainError(error) });
    }
    if (own !== newest) await newestRead;
  }

  async function currentChannel(name: string): Promise<ChannelRecord> {
    if (newest === outdated || get().loading || get().error !== null) await loadChannels();
    const { channels, error } = get();
    if (error !== null) throw new Error(error);
    const channel = channels.find((one) => one.name === name);
    // After a switch of HQ the store holds another HQ's channels, maybe of the same name.
    if (!channel || get().loadChannels !== loadChannels)
      throw new Error("Messaging app not found.");
    return channel;
  }

  function write(send: () => Promise<void>): Promise<void> {
    const done = lastWrite.then(async () => {
      try {
        await send();
      } finally {
        // A failure too: the change may have been made, and only its answer lost.
        outdated = newest;
      }
      await loadChannels();
    });
    lastWrite = done.catch(() => {});
    return done;
  }

  return {
    channels: [],
    loading: true,
    error: null,
    loadChannels,
    createChannel: (config) => write(() => api().channelsCreate(config)),
    updateChannel: (name, patchFor) =>
      write(async () => api().channelsUpdate(name, patchFor(await currentChannel(name)))),
    removeChannel: (name) => write(() => api().channelsRemove(name)),
  };
});
