import type { ChannelRecord } from "../../shared/integrations.ts";
import { api } from "../lib/bridge.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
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
}

/** The messaging apps through which people reach the agents. */
export const useChannelsStore = createHqStore<ChannelsStore>((set, get) => {
  let newest = 0;
  return {
    channels: [],
    loading: true,
    error: null,

    async loadChannels() {
      newest += 1;
      const own = newest;
      set({ loading: true, error: null });
      try {
        const channels = await api().channelsList();
        if (own === newest) set({ channels: reuseList(get().channels, channels), loading: false });
      } catch (error) {
        if (own === newest) set({ loading: false, error: ipcErrorMessage(error) });
      }
    },
  };
});
