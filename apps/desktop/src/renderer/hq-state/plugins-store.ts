import type {
  PluginInstallAnswer,
  PluginInstallRequest,
  PluginPatch,
  PluginRecord,
} from "../../shared/integrations.ts";
import { api } from "../lib/bridge.ts";
import { plainError } from "../lib/ipc-error.ts";
import { createHqStore } from "./hq-store.ts";

/** A change that fails rejects, so that its failure can be shown where it was asked for. */
interface PluginsStore {
  readonly records: readonly PluginRecord[];
  /** The list was read at least once. */
  readonly loaded: boolean;
  readonly loading: boolean;
  /** Why the last read failed. */
  readonly error: string | null;
  loadPlugins(): Promise<void>;
  setState(name: string, patch: PluginPatch): Promise<PluginRecord>;
  install(request: PluginInstallRequest): Promise<PluginInstallAnswer>;
  remove(name: string): Promise<void>;
  reload(): Promise<void>;
}

export const usePluginsStore = createHqStore<PluginsStore>((set, get) => {
  let newest = 0;

  /** A read that began before the change would undo it on the page. */
  function applyChange(records: readonly PluginRecord[]) {
    newest += 1;
    set({ records, loading: false });
  }

  /** The change may be made in part, or wholly with only its answer lost: code may be running. */
  async function rereadAndRethrow(failure: unknown): Promise<never> {
    await get().loadPlugins();
    throw failure;
  }

  return {
    records: [],
    loaded: false,
    loading: false,
    error: null,

    async loadPlugins() {
      newest += 1;
      const own = newest;
      set({ loading: true, error: null });
      try {
        const records = await api().plugins.list();
        if (own === newest) set({ records, loaded: true, loading: false });
      } catch (failure) {
        if (own === newest) set({ loading: false, error: plainError(failure) });
      }
    },

    async setState(name, patch) {
      const changed = await api().plugins.setState(name, patch).catch(rereadAndRethrow);
      applyChange(get().records.map((record) => (record.name === name ? changed : record)));
      return changed;
    },

    async install(request) {
      const answer = await api().plugins.install(request).catch(rereadAndRethrow);
      // The HQ decides the new plugin's name and place.
      await get().loadPlugins();
      return answer;
    },

    async remove(name) {
      await api().plugins.remove(name).catch(rereadAndRethrow);
      applyChange(get().records.filter((record) => record.name !== name));
    },

    async reload() {
      await api().plugins.reload();
      await get().loadPlugins();
    },
  };
});
