import { randomUUID } from "node:crypto";
import { setTimeout as delay, setImmediate as nextTurn } from "node:timers/promises";
import type { BrowserViewControl } from "@orvanta/desktop/shared/chat-frames.ts";
import type { NoticeContent } from "@orvanta/desktop/shared/conversations.ts";
import type { BrowserSessions } from "../browser/browser-sessions.ts";
import type { ConversationLog } from "../chat/conversation-log.ts";
import type { InputQueue } from "../chat/input-queue.ts";
import { postNotice, steerRun } from "../chat/turns.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { Run } from "./run.ts";
import type { Arrival, SubagentTask } from "./steps.ts";

export interface StageDependencies {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly queue: InputQueue;
  readonly browsers: BrowserSessions;
  readonly subagent: (parent: Run, task: SubagentTask) => Promise<void>;
  readonly closeSockets: (conversationId: string, code: number, reason: string) => void;
  /** A run has begun or ceased to wait for an answer. */
  readonly onQuestions: () => void;
  /** How many times faster than life the script plays. */
  readonly speed: () => number;
}

export type Stage = ReturnType<typeof createStage>;

/** What the script can do to the run it plays in. Every wait ends with a throw once it is stopped. */
export function createStage(run: Run, dependencies: StageDependencies) {
  const { store, log, queue, browsers, subagent, closeSockets } = dependencies;
  const { conversationId } = run;
  const { signal } = run.stop;
  const speed = dependencies.speed();
  const agentId = store.summary(conversationId)?.agentId ?? "";

  return {
    scene: { agentId, conversationId, runId: run.runId },
    /** Milliseconds of the script's own time, which can run faster than the clock. */
    now: () => performance.now() * speed,
    emit: run.emit,
    // A script that is late still lets others have their turn.
    wait: (milliseconds: number): Promise<void> =>
      milliseconds > 0
        ? delay(milliseconds / speed, undefined, { signal })
        : nextTurn(undefined, { signal }),
    /** A tool call's time; true when the user stopped the step. */
    async step(milliseconds: number): Promise<boolean> {
      run.step = new AbortController();
      const either = AbortSignal.any([signal, run.step.signal]);
      await delay(milliseconds / speed, undefined, { signal: either }).catch(() => undefined);
      signal.throwIfAborted();
      return run.step.signal.aborted;
    },
    async answer(questionId: string, question: string): Promise<string> {
      run.watcher?.onQuestion(question);
      const askedAt = new Date().toISOString();
      const answered = new Promise<string>((resolve, reject) => {
        run.questions.set(questionId, { text: question, askedAt, answer: resolve });
        signal.addEventListener("abort", () => reject(signal.reason), { once: true });
      });
      dependencies.onQuestions();
      const answer = await answered.finally(() => {
        run.questions.delete(questionId);
        dependencies.onQuestions();
      });
      run.watcher?.onQuestion(null);
      return answer;
    },
    subagent: (task: SubagentTask) => subagent(run, task),
    notice: (notice: Omit<NoticeContent, "type">) =>
      log.change(conversationId, (draft) => {
        postNotice(draft, notice);
        draft.announce();
      }),
    arrive(arrivals: readonly Arrival[]): void {
      run.arrivals = arrivals.map(({ origin, text, detail }) => ({
        runId: randomUUID(),
        text,
        origin,
        originDetail: { kind: origin, ...detail },
        news: { origin },
      }));
    },
    browser(control: BrowserViewControl | "closed"): void {
      if (control === "closed") browsers.close(conversationId);
      else browsers.open(conversationId, agentId, control);
    },
    closeSockets: (code: number, reason: string) => closeSockets(conversationId, code, reason),
    /** The next steer that waits: from here on the reply answers it. */
    nextSteer(): string | null {
      signal.throwIfAborted();
      const [steer] = queue.steers(conversationId);
      if (!steer) return null;
      run.segmentTurnId = log.change(conversationId, (draft) => {
        draft.announce();
        return steerRun(store, draft, steer);
      });
      return steer.text;
    },
  };
}
