import { createStore, type StoreApi } from "zustand/vanilla";
import type { HqVersionContext } from "../../../../shared/hq.ts";
import { createLatest } from "../../../../shared/latest.ts";
import { api } from "../../../lib/bridge.ts";
import { ipcErrorMessage } from "../../../lib/ipc-error.ts";
import { useUndoToastStore } from "../../../lib/undo-toast-store.ts";

interface HqRestartState {
  readonly context: HqVersionContext | null;
  readonly readError: boolean;
  /** The HQ that the open question is about. */
  readonly confirmation: HqVersionContext | null;
  readonly restarting: boolean;
  readonly result: "idle" | "success" | { readonly failure: string };
  readonly isShown: boolean;
  /**
   * The controls are shown anew, until the answer is called: what an earlier visit has left goes, but
   * not a restart that runs.
   */
  enter(): () => void;
  read(): Promise<void>;
  ask(): void;
  cancel(): void;
  restart(): Promise<void>;
}

/** Restarts the local HQ, and never another one than the user was asked about. */
export function createHqRestart(): StoreApi<HqRestartState> {
  const latest = createLatest();

  return createStore<HqRestartState>((set, get) => ({
    context: null,
    readError: false,
    confirmation: null,
    restarting: false,
    result: "idle",
    isShown: false,

    enter() {
      set({ confirmation: null, result: "idle", isShown: true });
      get().read();
      return () => set({ isShown: false });
    },

    async read() {
      const reading = latest.begin();
      const answer = await api()
        .gatewayGetHqVersion()
        .catch(() => null);
      if (!reading.isLast()) return;
      set(answer?.hqId ? afterAnswer(get(), answer) : { readError: true });
    },

    ask() {
      const { context } = get();
      if (context?.canRestart) set({ confirmation: context });
    },

    cancel: () => set({ confirmation: null }),

    async restart() {
      const { confirmation, context, restarting, read } = get();
      if (restarting || !confirmation || !mayRestart(context, confirmation)) return;
      set({ confirmation: null, restarting: true, result: "idle" });
      try {
        await api().gatewayRestart(confirmation.hqId);
        await read();
        if (mayRestart(get().context, confirmation)) set({ result: "success" });
      } catch (error) {
        const failure = ipcErrorMessage(error);
        const { context, isShown } = get();
        if (context?.hqId === confirmation.hqId) set({ result: { failure } });
        if (!isShown) {
          useUndoToastStore.getState().show(`The HQ could not be restarted: ${failure}`);
        }
      }
      set({ restarting: false });
    },
  }));
}

function afterAnswer(
  { context: last, confirmation, result }: HqRestartState,
  answer: HqVersionContext,
): Partial<HqRestartState> {
  const isSameHq = last?.hqId === answer.hqId;
  // An answer without a version has verified nothing either: the warning stays.
  const staysUnverified = isSameHq && !answer.version && last.version?.relation === "unknown";
  // One that was silent for a while has not begun anew.
  const startedAt = answer.startedAt ?? (isSameHq ? last.startedAt : null);
  const isOutdated = typeof result === "object" && startedAt !== last?.startedAt;
  return {
    context: { ...answer, startedAt, version: staysUnverified ? last.version : answer.version },
    readError: false,
    result: isSameHq && last.canRestart === answer.canRestart && !isOutdated ? result : "idle",
    confirmation: confirmation && mayRestart(answer, confirmation) ? confirmation : null,
  };
}

const mayRestart = (context: HqVersionContext | null, confirmed: HqVersionContext): boolean =>
  context?.canRestart === true && context.hqId === confirmed.hqId;
