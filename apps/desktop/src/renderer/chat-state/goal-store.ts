import type { GoalOperation, GoalSnapshot, GoalStatus } from "../../shared/work.ts";
import { forgetOnReturn } from "../asking/hq-return.ts";
import { ipcErrorMessage } from "../asking/ipc-error.ts";
import { createKeyedReads } from "../asking/keyed-reads.ts";
import { untilKnown } from "../asking/outcome-unknown.ts";
import { settle } from "../hq-state/settle.ts";
import { api } from "../lib/api.ts";
import { createHqStore } from "../lib/hq-store.ts";
import { withoutKey } from "../lib/without.ts";
import { goalErrorSentence } from "./goal-words.ts";

type PerConversation<T> = Readonly<Record<string, T>>;

export interface GoalStore {
  /** Null where the HQ knows no goals. */
  readonly snapshots: PerConversation<GoalSnapshot | null>;
  readonly errors: PerConversation<string | null>;
  readonly pending: PerConversation<GoalOperation["type"] | undefined>;
  /** Whose details are open. */
  readonly expanded: PerConversation<boolean>;
  /** The goal whose band the user has put away. */
  readonly dismissed: PerConversation<string>;
  load(conversationId: string): Promise<void>;
  /** Takes the error away and reads again; a refused command isn't repeated. */
  retry(conversationId: string): Promise<void>;
  command(conversationId: string, operation: GoalOperation): Promise<void>;
  refreshForConversation(conversationId: string): void;
  refreshAll(): void;
  toggleExpanded(conversationId: string): void;
  dismiss(conversationId: string, goalId: string): void;
}

/** Neither `load` nor `command` rejects: what went wrong stands in `errors`. */
export const createGoalStore = () =>
  createHqStore<GoalStore>((set, get) => {
    const setError = (id: string, error: string | null) =>
      set(({ errors }) => ({ errors: { ...errors, [id]: error } }));

    const apply = (id: string, snapshot: GoalSnapshot | null) =>
      set(({ snapshots, errors }) => {
        const held = snapshots[id];
        if (held && snapshot && held.cursor > snapshot.cursor) return {};
        return {
          snapshots: { ...snapshots, [id]: snapshot },
          // What was refused of one goal says nothing of the next.
          ...(held?.goal?.id !== snapshot?.goal?.id && { errors: { ...errors, [id]: null } }),
        };
      });

    // What a command was refused for stays until the next command.
    const reads = createKeyedReads({
      read: (id) => api.goalGet(id),
      take: apply,
      setError,
    });

    return {
      snapshots: {},
      errors: {},
      pending: {},
      expanded: {},
      dismissed: {},

      load: reads.load,
      retry: reads.retry,

      async command(id, operation) {
        if (!get().snapshots[id]) await get().load(id);
        if (get().pending[id]) return;
        const snapshot = get().snapshots[id];
        if (!snapshot) {
          // A read that failed has said why, and tells nothing of what the HQ can do.
          if (!reads.failed.has(id)) setError(id, "Goals are not available on this HQ.");
          return;
        }
        reads.supersede(id);
        reads.failed.delete(id);
        set(({ pending }) => ({ pending: { ...pending, [id]: operation.type } }));
        setError(id, null);
        const goal = operation.type === "create" ? null : snapshot.goal;
        try {
          const request = {
            agentId: snapshot.agentId,
            requestId: crypto.randomUUID(),
            goalId: goal?.id ?? null,
            expectedControlRevision: goal?.controlRevision ?? null,
            operation,
          };
          const commanding = settle(
            () => api.goalCommand(id, request),
            async () => {
              const now = await api.goalGet(id);
              if (!now || !isAsAsked(operation, now)) return null;
              return { ok: true as const, result: { snapshot: now } };
            },
          );
          const answer = await untilKnown(commanding, (reason) => setError(id, reason));
          if (answer.ok) {
            setError(id, null);
            apply(id, answer.result.snapshot);
            return;
          }
          const { reason, message, snapshot: current } = answer.error;
          if (current) apply(id, current);
          else if (reason === "revision_conflict") await reads.refresh(id);
          if (reason === "revision_conflict" && isAsAsked(operation, get().snapshots[id])) return;
          setError(id, goalErrorSentence(reason, message));
        } catch (error) {
          reads.supersede(id);
          const said = ipcErrorMessage(error);
          setError(id, said);
          forgetOnReturn(error, () => get().errors[id] === said && reads.retry(id));
        } finally {
          set(({ pending }) => ({ pending: withoutKey(pending, id) }));
        }
      },

      refreshForConversation(id) {
        if (get().snapshots[id]) void reads.refresh(id);
        else reads.repeatRunning((key) => key === id);
      },
      refreshAll() {
        const held = Object.entries(get().snapshots).flatMap(([id, one]) =>
          one ? [[id, { ...one, cursor: 0 }] as const] : [],
        );
        // An HQ that came back without its last changes counts on from where it stands.
        set(({ snapshots }) => ({ snapshots: { ...snapshots, ...Object.fromEntries(held) } }));
        for (const id of [...held.map(([id]) => id), ...reads.failed]) void reads.refresh(id);
      },
      toggleExpanded(id) {
        set(({ expanded }) => ({ expanded: { ...expanded, [id]: !expanded[id] } }));
      },
      dismiss(id, goalId) {
        set(({ dismissed }) => ({ dismissed: { ...dismissed, [id]: goalId } }));
      },
    };
  });

export const useGoalStore = createGoalStore();

const STATUS_AFTER: Partial<Record<GoalOperation["type"], GoalStatus>> = {
  pause: "paused",
  resume: "active",
  clear: "cancelled",
};

/** Somebody else may have done the same at that moment. */
const isAsAsked = (operation: GoalOperation, snapshot: GoalSnapshot | null | undefined): boolean =>
  "objective" in operation
    ? snapshot?.goal?.objective === operation.objective
    : (snapshot?.goal?.status ?? "cancelled") === STATUS_AFTER[operation.type];
