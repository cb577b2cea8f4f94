/*
 * Holds what is known of each thread, by id: its detail, its last error and the action that is
 * running, besides the one thread whose panel is open. Reads put their results in through `take`
 * and `setError`. An action puts the thread it got into the detail held, then loads the whole
 * detail again, whether it succeeded or failed.
 */
import type { ThreadAction, ThreadDetail } from "../../shared/work.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { createKeyedReads } from "../asking/keyed-reads.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { useNeedsYouStore } from "../hq-state/needs-you-store.ts";
import { settle } from "../hq-state/settle.ts";
import { api } from "../lib/api.ts";
import { createHqStore } from "../lib/hq-store.ts";
import { withoutKey } from "../lib/without.ts";

type PerThread<T> = Readonly<Record<string, T>>;

export interface ThreadStore {
  /** Null where the HQ doesn't have the thread, or has no threads at all. */
  readonly details: PerThread<ThreadDetail | null>;
  readonly errors: PerThread<string | null>;
  /**
   * An entry stands here only while its action runs; `act` removes the key afterwards.
   */
  readonly pending: PerThread<ThreadAction | undefined>;
  readonly panelThreadId: string | null;
  openPanel(threadId: string): void;
  closePanel(): void;
  load(threadId: string): Promise<void>;
  /** Takes the error away and reads again; a refused action isn't repeated. */
  retry(threadId: string): Promise<void>;
  /** Answers why it failed, or null. */
  act(threadId: string, action: ThreadAction): Promise<string | null>;
  refreshAll(): void;
  refreshForConversation(conversationId: string): void;
}

/** Neither `load` nor `act` rejects: what went wrong stands in `errors`. */
export const createThreadStore = () =>
  createHqStore<ThreadStore>((set, get) => {
    // The element to give the focus back to. It stays outside the state, since nothing is drawn
    // from it.
    let panelOpener: HTMLElement | null = null;

    const setError = (id: string, error: string | null) =>
      set(({ errors }) => ({ errors: { ...errors, [id]: error } }));

    // What an action failed for stays until the next action.
    const reads = createKeyedReads({
      read: (id) => api.threadGet(id),
      take: (id, detail) => set(({ details }) => ({ details: { ...details, [id]: detail } })),
      setError,
    });

    return {
      details: {},
      errors: {},
      pending: {},
      panelThreadId: null,

      openPanel(panelThreadId) {
        // Read before the panel opens, as the panel may take the focus itself.
        const { activeElement } = document;
        panelOpener = activeElement instanceof HTMLElement ? activeElement : null;
        set({ panelThreadId });
      },
      closePanel() {
        // Closing a closed panel must not move the focus.
        if (get().panelThreadId === null) return;
        set({ panelThreadId: null });
        // The opener may have left the page meanwhile, and a detached element can't take the
        // focus.
        if (panelOpener?.isConnected) panelOpener.focus();
        panelOpener = null;
      },

      load: reads.load,
      retry: reads.retry,

      async act(id, action) {
        reads.supersede(id);
        reads.failed.delete(id);
        set(({ pending }) => ({ pending: { ...pending, [id]: action } }));
        setError(id, null);
        let failure: string | null = null;
        try {
          // The second function checks by a read whether the action took effect: after "pause" the
          // thread must be "paused". Otherwise, or with no thread, it gives a falsy value.
          const acting = settle(
            () => api.threadAction(id, action),
            async () => {
              const now = (await api.threadGet(id))?.thread;
              return now?.state === STATE_AFTER[action] && now;
            },
          );
          // Reasons reported while waiting stand as the error until the outcome clears or replaces
          // them.
          const thread = await untilKnown(acting, (reason) => setError(id, reason));
          // Nobody is needed any more to resume or close it.
          void useNeedsYouStore.getState().load();
          // Once more, since other reads may have begun while the action ran.
          reads.supersede(id);
          setError(id, null);
          set(({ details }) => {
            // With no detail held there is nothing to put the thread into; the load below brings
            // it.
            const detail = details[id];
            return detail ? { details: { ...details, [id]: { ...detail, thread } } } : {};
          });
        } catch (error) {
          // Kept apart from `errors`, so that the load below can't change the answer.
          failure = ipcErrorMessage(error);
          setError(id, failure);
        }
        set(({ pending }) => ({ pending: withoutKey(pending, id) }));
        await get().load(id);
        return failure;
      },

      refreshAll() {
        const { details } = get();
        // Threads that the HQ answered with null are left out, unless their read failed.
        const held = Object.keys(details).filter((id) => details[id]);
        for (const id of [...held, ...reads.failed]) void reads.refresh(id);
      },
      refreshForConversation(conversationId) {
        const { details } = get();
        // Whom the others concern isn't known yet.
        reads.repeatRunning((id) => !details[id]);
        for (const [id, detail] of Object.entries(details)) {
          const chats = detail?.thread.participants.map((one) => one.conversationId);
          if (chats?.includes(conversationId)) void reads.refresh(id);
        }
      },
    };
  });

export const useThreadStore = createThreadStore();

/**
 * Declared after the store is created, which works because only a running action reads it.
 */
const STATE_AFTER = { pause: "paused", resume: "open", close: "closed" } as const;
