import type { ConversationSummary } from "../../shared/conversations.ts";
import { KnownFailure } from "../../shared/known-failure.ts";
import type {
  AutonomyPatch,
  AutonomyStatus,
  GoalRecord,
  RoutinePatch,
  RoutineRecord,
  RoutineRequest,
} from "../../shared/work.ts";
import { createKeyedReads } from "../asking/keyed-reads.ts";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { api } from "../lib/api.ts";
import { createHqStoreWith } from "../lib/hq-store.ts";
import { includes, reuse } from "../lib/reuse.ts";
import { withoutKey } from "../lib/without.ts";
import { useNeedsYouStore } from "./needs-you-store.ts";
import { settle, settleRemoval } from "./settle.ts";
import { SKIP_WORDS } from "./skip-words.ts";

export interface AgentWork {
  /** Null on an HQ without work of this kind. */
  readonly autonomy: AutonomyStatus | null;
  readonly goals: readonly GoalRecord[];
  /** Routines and wake-ups. */
  readonly routines: readonly RoutineRecord[];
}

type WorkAction = "limit" | "create" | "save" | "pause" | "resume" | "run" | "delete";

const UNREAD = {
  byAgent: {} as Readonly<Record<string, AgentWork>>,
  errors: {} as Readonly<Record<string, string | null>>,
  /** By "limit:<agent>", "create:<agent>" or the routine's id. */
  pending: {} as Readonly<Record<string, WorkAction | undefined>>,
};
type Work = Readonly<typeof UNREAD>;

/**
 * Its changes fail as the bridge does. One that is a function is made from what the HQ holds by then, and
 * pending from the start: a late read must not let it undo the next one.
 */
export const useWorkStore = createHqStoreWith(UNREAD, (set, get) => {
  const reads = createKeyedReads<AgentWork>({
    async read(agentId) {
      const [autonomy, goals, routines] = await Promise.all([
        api.autonomyGet(agentId),
        api.goalsList(agentId),
        api.routinesList(agentId),
      ]);
      return { autonomy, goals: goals?.items ?? [], routines: routines?.items ?? [] };
    },
    take: (agentId, work) =>
      set(({ byAgent }) => ({
        byAgent: { ...byAgent, [agentId]: reuse(byAgent[agentId], work) },
      })),
    setError: (agentId, error) =>
      set(({ errors }) => ({ errors: { ...errors, [agentId]: error } })),
  });

  /** What was read before a change would show the page as it was. */
  const refreshAfterChange = (agentId: string) => {
    reads.supersede(agentId);
    return reads.refresh(agentId);
  };

  /** The page shows a change only as the HQ tells it, so every success is followed by a read. */
  async function run(
    agentId: string,
    key: string,
    action: WorkAction,
    change: () => Promise<unknown>,
  ): Promise<void> {
    const end = () => set(({ pending }) => ({ pending: withoutKey(pending, key) }));
    const showDone = async () => {
      // A raised limit or a resumed routine needs the user no longer.
      useNeedsYouStore.getState().load();
      await refreshAfterChange(agentId);
      end();
    };
    set(({ pending }) => ({ pending: { ...pending, [key]: action } }));
    try {
      await change();
      await showDone();
    } catch (error) {
      if (error instanceof OutcomeUnknownError) error.outcome.then(showDone, end);
      else end();
      // The routine may be gone.
      refreshAfterChange(agentId);
      throw error;
    }
  }

  const routinesOf = async (agentId: string) => (await api.routinesList(agentId))?.items ?? [];

  const routineOf = async (agentId: string, routineId: string) =>
    (await routinesOf(agentId)).find(({ id }) => id === routineId);

  return {
    load: reads.load,
    /** Doesn't join a read that is under way. */
    refresh: reads.refresh,

    setLimit: (agentId: string, patchFor: (held: AutonomyStatus | null) => AutonomyPatch) =>
      run(agentId, `limit:${agentId}`, "limit", async () => {
        const patch = patchFor(await api.autonomyGet(agentId));
        await settle(
          () => api.autonomyPatch(agentId, patch),
          async () => includes(await api.autonomyGet(agentId), patch),
        );
      }),
    /** Makes none where an active one does the same already. */
    createRoutine(agentId: string, request: RoutineRequest): Promise<void> {
      return run(agentId, `create:${agentId}`, "create", async () => {
        const shown = get().byAgent[agentId]?.routines ?? [];
        const before = await routinesOf(agentId).catch(() => shown);
        // After a reload in the middle of a creation, the user may send the same draft again.
        if (before.some((routine) => isRoutineFor(request, routine))) return;
        const known = new Set(before.map(({ id }) => id));
        const isNew = ({ id, title }: RoutineRecord) => title === request.title && !known.has(id);
        await settle(
          () => api.routineCreate(agentId, request),
          async () => (await routinesOf(agentId)).some(isNew),
        );
      });
    },
    updateRoutine: (
      agentId: string,
      routineId: string,
      change: RoutinePatch | ((held: RoutineRecord | undefined) => RoutinePatch),
      action: "save" | "pause" | "resume",
    ) =>
      run(agentId, routineId, action, async () => {
        const patch =
          typeof change === "function" ? change(await routineOf(agentId, routineId)) : change;
        if (Object.keys(patch).length === 0) return;
        await settle(
          () => api.routinePatch(routineId, patch),
          async () => includes(await routineOf(agentId, routineId), patch),
        );
      }),
    runRoutine(agentId: string, routineId: string): Promise<void> {
      // A run that waits for its chat has no start yet. Known by its planned time, it isn't asked for
      // twice.
      const lastRun = (routine: RoutineRecord | undefined) =>
        `${routine?.lastRun?.scheduledFor} ${routine?.lastRun?.startedAt}`;
      const before = lastRun(get().byAgent[agentId]?.routines.find(({ id }) => id === routineId));
      return run(agentId, routineId, "run", async () => {
        const begun = await settle(
          () => api.routineRun(routineId),
          async () => lastRun(await routineOf(agentId, routineId)) !== before,
        );
        if (begun === true || begun.status !== "skipped") return;
        const reason = SKIP_WORDS.get(begun.skipReason) ?? "HQ skipped it";
        throw new KnownFailure(`It did not run: ${reason}.`);
      });
    },
    deleteRoutine: (agentId: string, routineId: string) =>
      run(agentId, routineId, "delete", () =>
        settleRemoval(
          () => api.routineDelete(routineId),
          async () => !(await routineOf(agentId, routineId)),
        ),
      ),
  };
});

/** Whether an active routine does already what is asked for. */
export const isRoutineFor = (request: Partial<RoutineRequest>, routine: RoutineRecord): boolean =>
  routine.state === "active" && includes<Partial<RoutineRecord>>(routine, request);

/** Whether the agent has set itself an alarm that continues this conversation. */
export const hasPendingWakeUp = (
  { byAgent }: Pick<Work, "byAgent">,
  { id, agentId }: ConversationSummary,
): boolean =>
  (byAgent[agentId]?.routines ?? []).some(
    ({ purpose, state, conversationId }) =>
      purpose === "wake" && state === "active" && conversationId === id,
  );
