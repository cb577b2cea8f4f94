import type { AutonomyStatus } from "@orvanta/desktop/shared/work.ts";
import type { Scene, Step } from "../agent/steps.ts";
import { invalid } from "../failure.ts";
import type { Call } from "../http/routes.ts";
import { clockOf, nextMidnight } from "../lib/clock.ts";
import type { Body } from "../routes/fields.ts";
import { openRecords } from "../store/records.ts";
import type { Area, HqCore, Need } from "./area.ts";

export const USD_PER_TURN = 0.04;

const DEFAULT_LIMITS = { dailyLimitUsd: 5, dailyLimitTokens: 500_000 };
const UNUSED = { usdEstimate: 0, noCostTokens: 0, turns: 0 };

interface Budget extends Omit<AutonomyStatus, "limitReached"> {
  readonly agentId: string;
  /** When the limit stopped the agent today, and in which chat. */
  readonly stopped?: { readonly at: string; readonly conversationId: string | undefined };
}

export type Limits = ReturnType<typeof openLimits>;

/** What each agent may spend in a day on turns that the user didn't ask for. */
export function openLimits({ database, agents, store, log, trials }: HqCore) {
  const budgets = openRecords<Budget>(database, "budget");
  const now = clockOf(trials);

  /** No timer watches midnight: a new day begins with the first call after it. */
  function today(agentId: string): Budget {
    const stored = budgets.get(agentId);
    const resetsAt = nextMidnight(now()).toISOString();
    if (stored && new Date(stored.resetsAt) > now()) {
      // While the clock was ahead, the end of the day was set too late.
      return stored.resetsAt > resetsAt ? budgets.put(agentId, { ...stored, resetsAt }) : stored;
    }
    const { dailyLimitUsd, dailyLimitTokens } = stored ?? DEFAULT_LIMITS;
    return { agentId, dailyLimitUsd, dailyLimitTokens, usage: UNUSED, resetsAt };
  }

  function stop(budget: Budget, conversationId: string | undefined): void {
    if (budget.stopped) return;
    budgets.put(budget.agentId, {
      ...budget,
      stopped: { at: new Date().toISOString(), conversationId },
    });
    // Clients read what needs the user again when a chat has changed.
    if (!conversationId || !store.summary(conversationId)) return;
    log.change(conversationId, (draft) => {
      draft.patch({});
      draft.announce();
    });
  }

  function spend(agentId: string, cost: Partial<Budget["usage"]>, conversationId?: string): void {
    const { usage, ...budget } = today(agentId);
    const { usdEstimate = 0, noCostTokens = 0, turns = 1 } = cost;
    const spent = budgets.put(agentId, {
      ...budget,
      usage: {
        usdEstimate: Number((usage.usdEstimate + usdEstimate).toFixed(4)),
        noCostTokens: usage.noCostTokens + noCostTokens,
        turns: usage.turns + turns,
      },
    });
    if (isReached(spent)) stop(spent, conversationId);
  }

  function statusOf(agentId: string): AutonomyStatus {
    const { agentId: _id, stopped: _stopped, ...budget } = today(agents.get(agentId).id);
    return { ...budget, limitReached: isReached(budget) };
  }

  function patch({ params: [id], body }: Call): AutonomyStatus {
    const { stopped, ...before } = today(agents.get(id).id);
    const budget = {
      ...before,
      dailyLimitUsd: amount(body, "dailyLimitUsd", Number.isFinite) ?? before.dailyLimitUsd,
      dailyLimitTokens:
        amount(body, "dailyLimitTokens", Number.isSafeInteger) ?? before.dailyLimitTokens,
    };
    budgets.put(id, stopped && isReached(budget) ? { ...budget, stopped } : budget);
    return statusOf(id);
  }

  const useUp = (rest: (budget: Budget) => Partial<Budget["usage"]>): Step => ({
    act({ agentId, conversationId }: Scene) {
      spend(agentId, { ...rest(today(agentId)), turns: 12 }, conversationId);
      return [{ say: "That's all I may spend on my own today." }];
    },
  });

  const area: Area = {
    capabilities: ["long-horizon-v1"],
    routes: {
      "GET /agents/:id/autonomy": ({ params: [id] }) => statusOf(id),
      "PATCH /agents/:id/autonomy": patch,
    },
    scenarios: [
      {
        command: "/limit",
        about: "the daily limit on unattended work is used up",
        steps: [
          useUp(({ dailyLimitUsd, usage }) => ({
            usdEstimate: Math.max(0, dailyLimitUsd - usage.usdEstimate),
          })),
        ],
      },
      {
        command: "/limit-tokens",
        about: "the same on a model without a price",
        steps: [useUp(({ dailyLimitTokens }) => ({ noCostTokens: dailyLimitTokens }))],
      },
    ],
    needsYou: () =>
      agents.list().flatMap(({ id: agentId, name }): Need[] => {
        const { stopped, resetsAt } = today(agentId);
        if (!stopped) return [];
        const { at: createdAt, conversationId } = stopped;
        const title = `${name} reached the daily limit. Raise it, or wait until 00:00.`;
        const id = `limit:${agentId}:${resetsAt}`;
        return [{ id, kind: "limit", agentId, conversationId, title, createdAt, ref: {} }];
      }),
    furnish([mira, otto, , , wren]) {
      spend(mira.id, { usdEstimate: 1.2, turns: 3 });
      spend(otto.id, { noCostTokens: 120_000, turns: 5 });
      spend(wren.id, { usdEstimate: DEFAULT_LIMITS.dailyLimitUsd, turns: 41 });
    },
    forgetAgent: budgets.remove,
  };

  return {
    ...area,
    /** Whether an unattended turn may begin. The user hears of the first that may not. */
    admit(agentId: string, conversationId: string | undefined): boolean {
      const budget = today(agentId);
      if (isReached(budget)) stop(budget, conversationId);
      return !isReached(budget);
    },
    countTurn: (agentId: string, conversationId: string) =>
      spend(agentId, { usdEstimate: USD_PER_TURN }, conversationId),
    resetsAt: (agentId: string) => today(agentId).resetsAt,
  };
}

/** A limit of 0 allows nothing. */
const isReached = (budget: Omit<AutonomyStatus, "limitReached">): boolean =>
  budget.usage.usdEstimate >= budget.dailyLimitUsd ||
  budget.usage.noCostTokens >= budget.dailyLimitTokens;

function amount(body: Body, name: string, fits: (value: number) => boolean) {
  const value = body[name];
  if (value === undefined || (typeof value === "number" && fits(value) && value >= 0)) return value;
  throw invalid(`"${name}" must be a number from 0 upwards.`);
}
