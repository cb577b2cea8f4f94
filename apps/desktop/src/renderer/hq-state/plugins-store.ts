import type {
  PluginInstallAnswer,
  PluginInstallRequest,
  PluginPatch,
  PluginRecord,
} from "../../shared/integrations.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { includes, isEqual } from "../lib/reuse.ts";
import { holdList } from "./hq-list.ts";
import { keepScan } from "./plugin-scans.ts";

const UNREAD = {
  records: [] as readonly PluginRecord[],
  /** The list was read at least once. */
  loaded: false,
  loading: false,
  /** Why the last read failed. */
  error: null as string | null,
};

/** Only the answer to an install tells what the HQ's scan has found. */
const UNKNOWN_SCAN = {
  scanVerdict: "unknown",
  scanReasons: [
    "The plugin is installed, but the result of its scan was lost. Install it again to see it.",
  ],
};

/** A change that fails rejects, so that its failure can be shown where it was asked for. */
export const usePluginsStore = createHqStoreWith(UNREAD, (set, get) => {
  const { load, refresh, change, remove, rewrite } = holdList<PluginRecord>({
    read: () => api.plugins.list(),
    held: () => get().records,
    show: ({ items, ...state }) =>
      set({ ...state, ...(items && { records: items, loaded: true }) }),
  });

  const setState = (name: string, patch: PluginPatch): Promise<PluginRecord> =>
    change({
      send: () => api.plugins.setState(name, patch),
      find: (records) => records.find((record) => record.name === name && includes(record, patch)),
      apply: (records, changed) =>
        records.map((record) => (record.name === name ? changed : record)),
    });

  return {
    loadPlugins: load,
    refreshPlugins: refresh,
    setState,

    /** Only what the user has seen: it may have been installed anew meanwhile. */
    trust: (seen: PluginRecord): Promise<void> =>
      rewrite(seen.name, async (records) => {
        if (
          !isEqual(
            records.find(({ name }) => name === seen.name),
            seen,
          )
        ) {
          load();
          throw new Error(
            "The plugin has changed since you opened this page. Check it, then try again.",
          );
        }
        await setState(seen.name, { trusted: true });
      }),

    // The HQ decides the plugin's name: with the answer lost, it is the one that is new, or has
    // another version. In a list that wasn't read before, nobody can tell which that is.
    install(request: PluginInstallRequest): Promise<PluginInstallAnswer> {
      const { records: before, loaded } = get();
      return change<PluginInstallAnswer>({
        send: async () => keepScan(await api.plugins.install(request)),
        find(records) {
          const isNew = ({ name, version }: PluginRecord) =>
            !before.some((one) => one.name === name && one.version === version);
          const installed = loaded && records.find(isNew);
          return installed && keepScan({ ...installed, ...UNKNOWN_SCAN });
        },
      });
    },

    remove: (name: string) =>
      remove(
        () => api.plugins.remove(name),
        (record) => record.name === name,
      ),

    async reload(): Promise<void> {
      await api.plugins.reload();
      await load();
    },
  };
});
