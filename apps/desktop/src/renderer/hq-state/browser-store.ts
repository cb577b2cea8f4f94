import { useEffect } from "react";
import type { BrowserInstall, BrowserStatus } from "../../shared/hq.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith, onHqSwitch } from "../lib/hq-store.ts";
import { reuse } from "../lib/reuse.ts";
import { settle } from "./settle.ts";

const UNREAD = {
  /** The last one that could be read. */
  status: null as BrowserStatus | null,
  statusError: null as string | null,
};

const POLL_INTERVAL_MS = 1000;
const MAX_CONSECUTIVE_FAILURES = 5;

let pollGeneration = 0;
/** Of the poll that is under way. */
let pollTimer: ReturnType<typeof setTimeout> | undefined;

function stopPolling(): void {
  pollGeneration += 1;
  clearTimeout(pollTimer);
  pollTimer = undefined;
}
onHqSwitch(stopPolling);

const isUnderWay = (install: BrowserInstall | undefined) =>
  install?.state === "downloading" || install?.state === "verifying";

/** The browser that the HQ runs for its agents, and its install. */
export const useBrowserStore = createHqStoreWith(UNREAD, (set, get) => {
  /** Null when the read failed. */
  async function fetchStatus(options?: { refresh?: boolean }, isWanted = () => true) {
    try {
      const status = await api.browserStatus(options);
      if (isWanted()) set({ status: reuse(get().status, status), statusError: null });
      return status;
    } catch (error) {
      if (isWanted()) set({ statusError: ipcErrorMessage(error) });
      return null;
    }
  }

  function startPoll() {
    pollGeneration += 1;
    const own = pollGeneration;
    const isOwn = () => own === pollGeneration;
    let failures = 0;

    const read = async () => {
      const state = (await fetchStatus(undefined, isOwn))?.install.state;
      // The answer that says "done" may not name the new browser yet.
      if (state === "done" && isOwn()) await fetchStatus(undefined, isOwn);
      if (!isOwn()) return;
      failures = state ? 0 : failures + 1;
      const isOver = state === "done" || state === "failed";
      if (isOver || failures === MAX_CONSECUTIVE_FAILURES) stopPolling();
      else pollTimer = setTimeout(read, POLL_INTERVAL_MS);
    };
    pollTimer = setTimeout(read, POLL_INTERVAL_MS);
  }

  return {
    /** The install itself goes on. */
    stopPolling,

    /** With `refresh` the HQ starts the browsers to check them: only when the user asks for it. */
    async loadStatus(options?: { refresh?: boolean }): Promise<void> {
      if (options?.refresh) set({ statusError: null });
      await fetchStatus(options);
    },
    /** For a read that nobody has asked for: one that fails leaves everything as it is. */
    async refreshStatus(): Promise<void> {
      const before = get();
      // Once there is a status, the error may say why an install was refused, and stays.
      if (pollTimer || (before.status && before.statusError !== null)) return;
      const status = await api.browserStatus().catch(() => null);
      // Meanwhile the user may have asked for an install or a check.
      if (status && get() === before) {
        set({ status: reuse(before.status, status), statusError: null });
      }
    },
    /** Resolves when the HQ has taken the request; the poll brings the progress. */
    async install(): Promise<void> {
      set({ statusError: null });
      const before = pollGeneration;
      const say = (statusError: string) => {
        if (before === pollGeneration) set({ statusError });
      };
      try {
        const installing = settle(
          () => api.browserInstall(),
          async () => {
            const { install } = await api.browserStatus();
            return isUnderWay(install) && install;
          },
        );
        const install = await untilKnown(installing, say);
        // What became of an earlier one says nothing of this one.
        set(({ status }) => ({ status: status && { ...status, install } }));
      } catch (error) {
        say(ipcErrorMessage(error));
        throw error;
      }
      if (before === pollGeneration && !pollTimer) startPoll();
    },
    /** Follows an install that the held status shows under way. */
    watchInstall(): void {
      if (!pollTimer && isUnderWay(get().status?.install)) startPoll();
    },
  };
});

/** With its install followed for as long as what shows it is there. */
export function useFollowedBrowser() {
  const store = useBrowserStore();
  const { status, statusError, watchInstall, stopPolling } = store;
  useEffect(() => stopPolling, [stopPolling]);
  // After any read that worked: an install may be under way that the poll has given up on.
  useEffect(() => {
    if (status && statusError === null) watchInstall();
  }, [status, statusError, watchInstall]);
  return store;
}

/** Asks anew. Nobody is offered a download where the HQ doesn't answer. */
export async function lacksBrowser(): Promise<boolean> {
  await useBrowserStore.getState().loadStatus();
  const { status, statusError } = useBrowserStore.getState();
  return statusError === null && status?.source === null;
}
