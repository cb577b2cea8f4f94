import type { ConversationSummary } from "../../shared/conversations.ts";
import type {
  AutonomyPatch,
  AutonomyStatus,
  GoalRecord,
  RoutinePatch,
  RoutineRecord,
  RoutineRequest,
} from "../../shared/work.ts";
import { api } from "../lib/bridge.ts";
import { ipcErrorMessage } from "../lib/ipc-error.ts";
import { createKeyedReads } from "../lib/keyed-reads.ts";
import { reuse } from "../lib/reuse.ts";
import { withoutKey } from "../lib/without.ts";
import { createHqStore } from "./hq-store.ts";
import { useNeedsYouStore } from "./needs-you-store.ts";

export interface AgentWork {
  /** Null on an HQ without work of this kind. */
  readonly autonomy: AutonomyStatus | null;
  readonly goals: readonly GoalRecord[];
  /** Routines and wake-ups. */
  readonly routines: readonly RoutineRecord[];
}

export type WorkAction = "limit" | "create" | "save" | "pause" | "resume" | "run" | "delete";

export interface WorkStore {
  readonly byAgent: Readonly<Record<string, AgentWork>>;
  readonly errors: Readonly<Record<string, string | null>>;
  /** By "limit:<agent>", "create:<agent>" or the routine's id. */
  readonly pending: Readonly<Record<string, WorkAction | undefined>>;
  load(agentId: string): Promise<void>;
  /** A read that doesn't join one under way: something has changed since that began. */
  refresh(agentId: string): Promise<void>;
  /** These resolve with null, or with the sentence that says why it failed. */
  setLimit(agentId: string, patch: AutonomyPatch): Promise<string | null>;
  createRoutine(agentId: string, request: RoutineRequest): Promise<string | null>;
  updateRoutine(
    agentId: string,
    routineId: string,
    patch: RoutinePatch,
    action: "save" | "pause" | "resume",
  ): Promise<string | null>;
  runRoutine(agentId: string, routineId: string): Promise<string | null>;
  deleteRoutine(agentId: string, routineId: string): Promise<string | null>;
}

export const createWorkStore = () =>
  createHqStore<WorkStore>((set, get) => {
    const reads = createKeyedReads();

    const setError = (agentId: string, error: string | null) =>
      set(({ errors }) => ({ errors: { ...errors, [agentId]: error } }));

    /** The page shows a change only as the HQ tells it, so every success is followed by a read. */
    async function run(
      agentId: string,
      key: string,
      action: WorkAction,
      command: () => Promise<unknown>,
    ): Promise<string | null> {
      set(({ pending }) => ({ pending: { ...pending, [key]: action } }));
      try {
        await command();
        // A raised limit or a resumed routine needs the user no longer.
        useNeedsYouStore.getState().load();
        await get().refresh(agentId);
        return null;
      } catch (error) {
        // Only the answer may be lost, or the routine gone. An open editor would go with its row.
        if (action !== "save") get().refresh(agentId);
        return ipcErrorMessage(error);
      } finally {
        set(({ pending }) => ({ pending: withoutKey(pending, key) }));
      }
    }

    return {
      byAgent: {},
      errors: {},
      pending: {},

      load: (agentId) =>
        reads.join(agentId, async (isCurrent) => {
          try {
            const [autonomy, goals, routines] = await Promise.all([
              api().autonomyGet(agentId),
              api().goalsList(agentId),
              api().routinesList(agentId),
            ]);
            if (!isCurrent()) return;
            const work = { autonomy, goals: goals?.items ?? [], routines: routines?.items ?? [] };
            set(({ byAgent }) => ({
              byAgent: { ...byAgent, [agentId]: reuse(byAgent[agentId], work) },
            }));
            setError(agentId, null);
          } catch (error) {
            if (isCurrent()) setError(agentId, ipcErrorMessage(error));
          }
        }),

      refresh(agentId) {
        reads.supersede(agentId);
        return get().load(agentId);
      },

      setLimit: (agentId, patch) =>
        run(agentId, `limit:${agentId}`, "limit", () => api().autonomyPatch(agentId, patch)),
      createRoutine: (agentId, request) =>
        run(agentId, `create:${agentId}`, "create", () => api().routineCreate(agentId, request)),
      updateRoutine: (agentId, routineId, patch, action) =>
        run(agentId, routineId, action, () => api().routinePatch(routineId, patch)),
      runRoutine: (agentId, routineId) =>
        run(agentId, routineId, "run", () => api().routineRun(routineId)),
      deleteRoutine: (agentId, routineId) =>
        run(agentId, routineId, "delete", () => api().routineDelete(routineId)),
    };
  });

export const useWorkStore = createWorkStore();

/** Whether the agent has set itself an alarm that continues this conversation. */
export const hasPendingWakeUp = (
  { byAgent }: Pick<WorkStore, "byAgent">,
  { id, agentId }: ConversationSummary,
): boolean =>
  (byAgent[agentId]?.routines ?? []).some(
    ({ purpose, state, conversationId }) =>
      purpose === "wake" && state === "active" && conversationId === id,
  );
