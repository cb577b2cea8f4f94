import { useCallback, useEffect } from "react";
import { useShallow } from "zustand/react/shallow";
import { createLatest } from "../../shared/latest.ts";
import type { ModelCatalog, RuntimeProvider } from "../../shared/models.ts";
import { singleFlight } from "../../shared/single-flight.ts";
import { api } from "../lib/api.ts";
import { createHqStore } from "../lib/hq-store.ts";
import { modelLabel } from "./model-chain.ts";
import { type ModelOption, toldApart, toModelOption } from "./model-options.ts";
import { providerLabel } from "./provider-labels.ts";

interface AvailableModels {
  /** In the HQ's order; empty until the first answer. A failed read leaves them as they were. */
  readonly models: readonly ModelOption[];
  /** "failed" only while there has been no answer at all. */
  readonly status: "loading" | "ready" | "failed";
  readonly refreshing: boolean;
  /** Reads the list again, or waits for the read that runs. */
  load(): Promise<void>;
  /** Has the HQ ask the providers anew. */
  refresh(): Promise<void>;
}

/** The models that the user can choose from. They are read when a component that shows them appears. */
export function useAvailableModels(): AvailableModels {
  const available = useModelsStore();
  const { load } = available;
  useEffect(() => {
    load();
  }, [load]);
  return available;
}

/** The models as they were last read: for naming them in places that come by the dozen. */
export function useKnownModels(): readonly ModelOption[] {
  useFirstRead();
  return useModelsStore((state) => state.models);
}

/** A model's name, as people know it. */
export function useModelLabel(): (id: string) => string {
  const models = useKnownModels();
  return useCallback((id) => modelLabel(models, id), [models]);
}

export function useProviderLabel(): (id: string) => string {
  useFirstRead();
  const catalog = useModelsStore((state) => state.catalog);
  return useCallback((id) => providerLabel(id, catalog), [catalog]);
}

/** A key was stored or removed, which changes what can be used. */
export const refreshModels = (): Promise<void> => useModelsStore.getState().refresh();

function useFirstRead(): void {
  const [load, isMissing] = useModelsStore(
    useShallow((state) => [state.load, state.status !== "ready"] as const),
  );
  useEffect(() => {
    if (isMissing) load();
  }, [isMissing, load]);
}

type ModelsStore = AvailableModels & { readonly catalog: readonly RuntimeProvider[] };

const useModelsStore = createHqStore<ModelsStore>((set, get) => {
  const latest = createLatest();
  const latestRefresh = createLatest();
  const isMissing = () => get().status !== "ready";

  async function read(listing: Promise<ModelCatalog>, isNews: () => boolean): Promise<void> {
    const [list, keys, runtime] = await Promise.all([
      orNull(listing),
      orNull(api.credentialsList()),
      orNull(api.plugins.runtime()),
    ]);
    const catalog = runtime?.providers ?? get().catalog;
    if (list && isNews()) {
      const options = list.models.map((model) => toModelOption(model, keys, catalog));
      const models = toldApart(options, (provider) => providerLabel(provider, catalog));
      set({ models, catalog, status: "ready" });
    } else if (!list && isMissing()) {
      set({ catalog, status: "failed" });
    }
  }

  const readModels = singleFlight(() => read(api.modelsList(), latest.begin().isNews));

  return {
    models: [],
    catalog: [],
    status: "loading",
    refreshing: false,

    load() {
      // A component that appears with a read's failure asks before that read has quite ended.
      if (!readModels.running() && isMissing()) set({ status: "loading" });
      return readModels();
    },
    async refresh() {
      set({ refreshing: true });
      const reading = latestRefresh.begin();
      await read(api.modelsRefresh(), () => {
        // A refresh takes longer than a plain read that begins meanwhile, and still knows more.
        latest.outdate();
        return reading.isNews();
      });
      if (reading.isLast()) set({ refreshing: false });
    },
  };
});

const orNull = <Answer>(answer: Promise<Answer>) => answer.catch(() => null);
