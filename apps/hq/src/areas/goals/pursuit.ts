import { randomUUID } from "node:crypto";
import type { Step } from "../../agent/steps.ts";
import type { RunEnd } from "../../chat/turns.ts";
import { createScriptTimers } from "../../lib/script-timers.ts";
import type { HqCore } from "../area.ts";
import { type Limits, USD_PER_TURN } from "../limits.ts";
import { type Goal, openChecks, withStatus } from "./goal.ts";
import type { GoalBook } from "./goal-book.ts";

const REST_MS = 2000;

/** The work of each iteration, by the number of checks that are still open. */
const WORK: Readonly<Record<number, { steps: readonly Step[]; found: string; next?: string }>> = {
  3: {
    steps: [
      { say: "Let me begin with a plan.\n\n" },
      {
        tool: {
          name: "write",
          input: { path: "plan.md", content: "1. Collect\n2. Work through\n3. Sum up\n" },
          result: "Wrote plan.md.",
          seconds: 6,
        },
      },
    ],
    found: "plan.md names three steps.",
    next: "Work through the plan.",
  },
  2: {
    steps: [
      { say: "Let me hand the steps to a helper.\n\n" },
      {
        subagents: [
          {
            name: "Work through the plan",
            type: "worker",
            description: "Carry out the steps of plan.md.",
            steps: [
              { tool: { name: "bash", input: { command: "make" }, result: "Done.", seconds: 10 } },
              { say: "All three steps are done." },
            ],
            report: "All three steps are done.",
          },
        ],
      },
    ],
    found: "Every step of the plan is ticked off.",
    next: "Sum up the result.",
  },
  1: {
    steps: [{ waitMs: 4000 }, { say: "All done: I made a plan and carried out every step." }],
    found: "The last reply sums up the result.",
  },
};

export type Pursuit = ReturnType<typeof createPursuit>;

/** Runs an active goal's iterations whenever its chat is free; each verifies one check. */
export function createPursuit(core: HqCore, book: GoalBook, limits: Limits) {
  const { startRun, runner, agents, store, trials } = core;
  const timers = createScriptTimers(trials);
  /** The run of each conversation's iteration. */
  const working = new Map<string, string>();

  const pursue = (conversationId: string) =>
    timers.after(conversationId, REST_MS, () => iterate(conversationId));

  /** A goal waits while its agent is at the daily limit, and goes on by itself afterwards. */
  function withinLimit(goal: Goal): Goal {
    const { agentId, conversationId } = goal;
    const status = limits.admit(agentId, conversationId) ? "active" : "waiting";
    if (status === goal.status) return goal;
    const reason = { code: "daily_limit", wakeAt: limits.resetsAt(agentId) };
    const changed = withStatus(goal, status, status === "waiting" ? reason : undefined);
    book.put(changed);
    return changed;
  }

  function iterate(conversationId: string): void {
    const found = book.find(conversationId);
    const agent = found && agents.find(found.agentId);
    if (!found || !isPursued(found) || !agent) return;
    const goal = withinLimit(found);
    const iteration = goal.iteration + 1;
    const startedAt = Date.now();

    /** A command may have come meanwhile: then this iteration has nothing more to say. */
    const change = (edit: (current: Goal) => Goal): Step[] => {
      const current = book.find(conversationId);
      if (current?.id === goal.id && current.controlRevision === goal.controlRevision) {
        book.put(edit(current));
      }
      return [];
    };
    const turn = {
      text: `Go on with the goal: ${goal.objective}`,
      origin: "goal",
      originDetail: { kind: "goal", iteration },
    } as const;
    const steps: Step[] = [
      { act: () => change((current) => ({ ...current, iteration, activity: "working" })) },
      ...(WORK[openChecks(goal).length]?.steps ?? []),
      { act: () => change((current) => ({ ...current, activity: "verifying" })) },
      { waitMs: 2000 },
      { act: () => change((current) => withNextCheck(current, Date.now() - startedAt)) },
    ];
    const mayRun = goal.status === "active" && agent.status !== "disabled";
    const run = mayRun ? startRun(conversationId, turn, steps) : null;
    if (!run) {
      pursue(conversationId);
      return;
    }
    limits.countTurn(agent.id, conversationId);
    working.set(conversationId, store.summary(conversationId)?.activeTurnId ?? "");
    void run.then((end) => {
      working.delete(conversationId);
      if (timers.isClosed()) return;
      const halt = haltFor(end);
      if (halt) change((current) => withStatus(current, halt.status, halt.reason));
      pursue(conversationId);
    });
  }

  for (const goal of book.all()) if (isPursued(goal)) pursue(goal.conversationId);

  return {
    /** Keeps a goal, and starts or stops the work on it. */
    set(goal: Goal): void {
      const { conversationId } = goal;
      book.put(goal);
      if (goal.status === "active") pursue(conversationId);
      // A follow-up of the user's that came after the iteration goes on.
      else if (working.get(conversationId) === store.summary(conversationId)?.activeTurnId) {
        runner.stopConversation(conversationId);
      }
    },
    close: timers.close,
  };
}

const isPursued = ({ status, reason }: Goal): boolean =>
  status === "active" || reason?.code === "daily_limit";

function withNextCheck(goal: Goal, milliseconds: number): Goal {
  const open = openChecks(goal);
  const { found = "", next } = WORK[open.length] ?? {};
  const verified = { status: "verified", verifiedBy: next ? "tool" : "reply" };
  const checked: Goal = {
    ...goal,
    activity: "working",
    criteria: goal.criteria.map((check) => (check === open[0] ? { ...check, ...verified } : check)),
    evidence: [...goal.evidence, { id: randomUUID(), success: true, summary: found }],
    pursuingDurationMs: goal.pursuingDurationMs + milliseconds,
    usage: { usdEstimate: (goal.usage.usdEstimate ?? 0) + USD_PER_TURN },
  };
  return next ? { ...checked, nextAction: next } : withStatus(checked, "completed");
}

function haltFor(end: RunEnd): Pick<Goal, "status" | "reason"> | null {
  if (!("outcome" in end)) {
    return { status: "blocked", reason: { code: "failed", message: end.error } };
  }
  return end.outcome === "cancelled"
    ? { status: "paused", reason: { code: "stopped", message: "You stopped the reply." } }
    : null;
}
