import { randomUUID } from "node:crypto";
import { setTimeout as delay } from "node:timers/promises";
import type { MobileAgentEvent } from "../../../desktop/src/shared/chat-frames.ts";
import type { BrowserSessions } from "../browser/browser-sessions.ts";
import type { ConversationLog } from "../chat/conversation-log.ts";
import type { InputQueue } from "../chat/input-queue.ts";
import { beginRun, endRun, postNotice, type RunEnd, steerRun, type Turn } from "../chat/turns.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import { playReply, RunFailure } from "./play.ts";
import type { Script } from "./script.ts";
import type { Stage } from "./stage.ts";
import type { Step, SubagentTask } from "./steps.ts";

/** Someone who follows a run from outside: the parent of a sub-agent. */
export interface RunWatcher {
  onEvent(event: MobileAgentEvent): void;
  /** The run waits for an answer to this question, or no longer. */
  onQuestion(question: string | null): void;
}

export interface ActiveRun {
  readonly runId: string;
  readonly conversationId: string;
  readonly signal: AbortSignal;
  emit(event: MobileAgentEvent): void;
}

interface RunControls extends ActiveRun {
  readonly stop: AbortController;
  step: AbortController;
  segmentTurnId: string;
  readonly questions: Map<string, (answer: string) => void>;
  readonly watcher: RunWatcher | undefined;
  /** Messages of other senders that wait for the end of the run. */
  arrivals: readonly Turn[];
  readonly rest: (end: RunEnd | Promise<RunEnd>) => void;
}

export type Runner = ReturnType<typeof createRunner>;

/** Plays the script of every run, and lets the user stop, steer and answer it. */
export function createRunner(dependencies: {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly queue: InputQueue;
  readonly script: Script;
  readonly subagent: (parent: ActiveRun, task: SubagentTask) => Promise<void>;
  readonly browsers: BrowserSessions;
  readonly closeSockets: (conversationId: string, code: number, reason: string) => void;
}) {
  const { store, log, queue, script, browsers, subagent, closeSockets } = dependencies;
  const runs = new Map<string, RunControls>();
  const earlyStops = new Set<string>();

  /**
   * Plays a run that the conversation's log already holds. Resolves once the conversation rests:
   * with how this run ended, or the last of the follow-ups after it.
   */
  const start = (
    conversationId: string,
    turn: Turn,
    options: {
      readonly steps?: readonly Step[];
      readonly watcher?: RunWatcher | undefined;
      readonly arrivals?: readonly Turn[];
    } = {},
  ): Promise<RunEnd> => {
    const { runId } = turn;
    const stop = new AbortController();
    const { promise, resolve } = Promise.withResolvers<RunEnd>();
    const { watcher, arrivals = [] } = options;
    const run: RunControls = {
      runId,
      conversationId,
      signal: stop.signal,
      stop,
      step: new AbortController(),
      segmentTurnId: runId,
      questions: new Map(),
      watcher,
      arrivals,
      rest: resolve,
      emit(event) {
        stop.signal.throwIfAborted();
        log.change(conversationId, (draft) => {
          const { segmentTurnId } = run;
          draft.frame({ type: "event", id: runId, runId, segmentTurnId, event });
        });
        watcher?.onEvent(event);
      },
    };
    runs.set(runId, run);
    playReply(stageOf(run), options.steps ?? script(turn)).then(
      () => end(run, { outcome: "completed" }),
      (error: unknown) => {
        if (stop.signal.aborted) return;
        if (error instanceof RunFailure) return end(run, error.failure);
        console.error("[run]", error);
        end(run, { error: "The reply broke off: its script has a mistake.", retryable: true });
      },
    );
    // A stop can overtake the message that it belongs to.
    if (earlyStops.delete(runId)) halt(run);
    return promise;
  };

  const end = (run: RunControls, how: RunEnd): void => {
    const { runId, conversationId, watcher, arrivals } = run;
    if (!runs.delete(runId)) return;
    const next = log.change(conversationId, (draft) => {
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
    run.rest(next ? start(conversationId, next.turn, { watcher, arrivals: next.arrivals }) : how);
  };

  const stageOf = (run: RunControls): Stage => ({
    emit: run.emit,
    async wait(milliseconds) {
      await delay(milliseconds, undefined, { signal: run.signal });
    },
    async step(milliseconds) {
      run.step = new AbortController();
      const signal = AbortSignal.any([run.signal, run.step.signal]);
      await delay(milliseconds, undefined, { signal }).catch(() => undefined);
      run.signal.throwIfAborted();
      return run.step.signal.aborted;
    },
    async answer(questionId, question) {
      run.watcher?.onQuestion(question);
      const answer = await new Promise<string>((resolve, reject) => {
        run.questions.set(questionId, resolve);
        run.signal.addEventListener("abort", () => reject(run.signal.reason), { once: true });
      });
      run.questions.delete(questionId);
      run.watcher?.onQuestion(null);
      return answer;
    },
    subagent: (task) => subagent(run, task),
    notice(notice) {
      log.change(run.conversationId, (draft) => {
        postNotice(draft, notice);
        draft.announce();
      });
    },
    arrive(arrivals) {
      run.arrivals = arrivals.map(({ origin, text, detail }) => ({
        runId: randomUUID(),
        text,
        origin,
        originDetail: { kind: origin, ...detail },
        news: { origin },
      }));
    },
    browser(control) {
      const { conversationId } = run;
      const agentId = store.summary(conversationId)?.agentId ?? "";
      if (control === "closed") browsers.close(conversationId);
      else browsers.open(conversationId, agentId, control);
    },
    closeSockets: (code, reason) => closeSockets(run.conversationId, code, reason),
    nextSteer() {
      run.signal.throwIfAborted();
      const [steer] = queue.steers(run.conversationId);
      if (!steer) return null;
      run.segmentTurnId = log.change(run.conversationId, (draft) => {
        draft.announce();
        return steerRun(store, draft, steer);
      });
      return steer.text;
    },
  });

  const halt = (run: RunControls): void => {
    run.stop.abort();
    end(run, { outcome: "cancelled" });
  };
  const runIn = (conversationId: string) =>
    [...runs.values()].find((run) => run.conversationId === conversationId);

  return {
    start,
    stop(runId: string) {
      const run = runs.get(runId);
      if (run) halt(run);
      else earlyStops.add(runId);
    },
    stopConversation(conversationId: string): boolean {
      const run = runIn(conversationId);
      if (run) halt(run);
      return run !== undefined;
    },
    stopStep: (runId: string) => runs.get(runId)?.step.abort(),
    answer(runId: string, questionId: string, answer: string) {
      runs.get(runId)?.questions.get(questionId)?.(answer);
    },
    /** Answers whatever the conversation's run asks at the moment. */
    answerQuestion(conversationId: string, answer: string): boolean {
      const [resolve] = runIn(conversationId)?.questions.values() ?? [];
      resolve?.(answer);
      return resolve !== undefined;
    },
    activeRuns: () => runs.size,
    /** Leaves every run as it is; the next start of the HQ finds them interrupted. */
    abandon() {
      for (const run of runs.values()) run.stop.abort();
      runs.clear();
    },
  };
}
