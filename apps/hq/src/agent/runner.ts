import { setTimeout as delay } from "node:timers/promises";
import { beginRun, endRun, type RunEnd, type Turn } from "../chat/turns.ts";
import { asFailure, conflict, isDiskFull } from "../failure.ts";
import { playReply, RunFailure } from "./play.ts";
import type { Run, RunWatcher } from "./run.ts";
import type { Script } from "./script.ts";
import { createStage, type StageDependencies } from "./stage.ts";
import type { Step } from "./steps.ts";

const FULL_DISK_PAUSE_MS = 1000;

interface StartOptions {
  /** Played instead of what the script has for the message. */
  readonly steps?: readonly Step[];
  readonly watcher?: RunWatcher | undefined;
  readonly arrivals?: readonly Turn[];
}

export type Runner = ReturnType<typeof createRunner>;

/** Plays the script of every run, and lets the user stop and answer it. */
export function createRunner(dependencies: StageDependencies & { readonly script: Script }) {
  const { store, log, queue, script } = dependencies;
  const runs = new Map<string, Run>();
  const earlyStops = new Set<string>();

  /**
   * Plays a run that the conversation's log already holds. Resolves once the conversation rests, with
   * how this run ended. A sub-agent's follow-ups belong to its task: there it is how the last one did.
   */
  const start = async (
    conversationId: string,
    turn: Turn,
    options: StartOptions = {},
  ): Promise<RunEnd> => {
    const { runId } = turn;
    const { steps = script(turn, conversationId), watcher, arrivals = [] } = options;
    const run: Run = {
      runId,
      conversationId,
      stop: new AbortController(),
      step: new AbortController(),
      segmentTurnId: store.streamingMessage(conversationId)?.message.turnId ?? runId,
      questions: new Map(),
      arrivals,
      watcher,
      emit(event) {
        run.stop.signal.throwIfAborted();
        log.change(conversationId, (draft) => {
          const { segmentTurnId } = run;
          draft.frame({ type: "event", id: runId, runId, segmentTurnId, event });
        });
        watcher?.onEvent(event);
      },
    };
    runs.set(runId, run);
    // A stop can overtake the message that it belongs to.
    if (earlyStops.delete(runId)) run.stop.abort();

    const how = await playReply(createStage(run, dependencies), steps).then(
      (): RunEnd => ({ outcome: "completed" }),
      (error: unknown) => endOf(run, error),
    );
    // A sub-agent's conversation can be deleted under it, together with its parent's.
    while (runs.has(runId) && store.summary(conversationId)) {
      try {
        const next = end(run, how);
        runs.delete(runId);
        if (!next) return how;
        const rest = start(conversationId, next.turn, { watcher, arrivals: next.arrivals });
        return rest.then((last) => (watcher ? last : how));
      } catch (error) {
        // Until its end is kept, the conversation takes no other message.
        if (!isDiskFull(error)) throw error;
        await delay(FULL_DISK_PAUSE_MS);
      }
    }
    runs.delete(runId);
    return how;
  };

  /** Ends the run in the log, where the next one may follow at once. */
  const end = ({ runId, conversationId, arrivals }: Run, how: RunEnd) =>
    log.change(conversationId, (draft) => {
      endRun(store, draft, how);
      queue.failSteers(draft, runId);
      draft.announce();
      if (!("outcome" in how) || how.outcome !== "completed") {
        queue.pause(draft);
        return null;
      }
      const followUp = queue.deliverNext(draft);
      if (followUp) return { turn: followUp, arrivals };
      const [turn, ...later] = arrivals;
      if (turn) beginRun(draft, turn);
      return turn ? { turn, arrivals: later } : null;
    });

  const runIn = (conversationId: string) =>
    [...runs.values()].find((run) => run.conversationId === conversationId);

  return {
    start,
    stop(runId: string): void {
      const run = runs.get(runId);
      if (run) run.stop.abort();
      else earlyStops.add(runId);
    },
    stopConversation(conversationId: string): boolean {
      const run = runIn(conversationId);
      run?.stop.abort();
      return run !== undefined;
    },
    stopAgent(agentId: string): void {
      for (const run of runs.values()) {
        if (store.summary(run.conversationId)?.agentId === agentId) run.stop.abort();
      }
    },
    stopStep: (runId: string) => runs.get(runId)?.step.abort(),
    /** The first answer counts, wherever it comes from. */
    answer(runId: string, questionId: string, answer: string): void {
      const question = runs.get(runId)?.questions.get(questionId);
      if (!question) throw conflict("This question was already answered.");
      question.answer(answer);
    },
    /** Answers whatever the conversation's run asks at the moment. */
    answerQuestion(conversationId: string, answer: string): boolean {
      const [question] = runIn(conversationId)?.questions.values() ?? [];
      question?.answer(answer);
      return question !== undefined;
    },
    /** What runs wait for at the moment. */
    openQuestions: () =>
      [...runs.values()].flatMap(({ conversationId, questions }) =>
        Array.from(questions, ([id, { text, askedAt }]) => ({ id, conversationId, text, askedAt })),
      ),
    activeRuns: () => runs.size,
    /** Leaves every run as it is; the next start of the HQ finds them interrupted. */
    abandon() {
      const abandoned = [...runs.values()];
      runs.clear();
      for (const run of abandoned) run.stop.abort();
    },
  };
}

function endOf(run: Run, error: unknown): RunEnd {
  if (run.stop.signal.aborted) return { outcome: "cancelled" };
  if (error instanceof RunFailure) return error.failure;
  console.error("[run]", error);
  if (isDiskFull(error)) return { error: asFailure(error).message, retryable: true };
  return { error: "The reply was interrupted: its script has a mistake.", retryable: true };
}
