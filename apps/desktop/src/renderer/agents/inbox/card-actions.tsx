import { useNavigate } from "@tanstack/react-router";
import { useEffect } from "react";
import type {
  AutonomyPatch,
  AutonomyStatus,
  NeedsYouItem,
  ThreadAction,
} from "../../../shared/work.ts";
import { DisabledAgentNotice } from "../../agent-parts/disabled-agent-notice.tsx";
import { useWrite } from "../../asking/use-write.ts";
import { useDisabledAgent } from "../../hq-state/agents-store.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { settle } from "../../hq-state/settle.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { api } from "../../lib/api.ts";
import { Button } from "../../ui/button.tsx";
import { cx } from "../../ui/cx.ts";
import { FailureLine } from "../../ui/failure-line.tsx";
import { localClock } from "../../words/times.ts";
import { cardTitle, limitRaise } from "./inbox-words.ts";

const HOUR_MS = 3_600_000;

interface CardAction {
  readonly label: string;
  readonly isPrimary?: boolean;
  run(): void;
}

interface CardActionsProps {
  item: NeedsYouItem;
  limit: AutonomyStatus | null;
  /** The card holds a question or a held action, which have their own buttons. */
  asksItself: boolean;
}

export function CardActions({ item, limit, asksItself }: CardActionsProps) {
  const { id, kind, agentId, conversationId, ref } = item;
  const navigate = useNavigate();
  const { busy, failure: error, run: write } = useWrite([`“${cardTitle(item)}”`, "changed"]);
  // The page may be left and opened again while a limit is being raised: it isn't raised twice.
  const workKey = kind === "limit" ? `limit:${agentId}` : (ref.routineId ?? id);
  const isPending = useWorkStore(({ pending }) => pending[workKey] !== undefined);
  const isSingle = useIsSingle(item);
  const isBusy = busy || isPending;

  // Nothing that these cards offer would set a disabled agent to work.
  const isHeldUp =
    useDisabledAgent(agentId) && ["question", "thread", "routine", "limit"].includes(kind);
  const settleBy = async (command: () => Promise<unknown>) => {
    const isDone = await write(() =>
      command().catch((failure) => {
        // The matter may have been settled elsewhere.
        useNeedsYouStore.getState().load();
        throw failure;
      }),
    );
    if (isDone) useNeedsYouStore.getState().resolve(id);
  };
  const own = isHeldUp ? [] : ownActions(item, limit, isSingle === true, settleBy, navigate);
  const openChat: CardAction = {
    label: "Open chat",
    isPrimary: own.length === 0 && !asksItself,
    run: () => navigate({ to: "/chat", search: { agentId, conversationId, origin: "gateway" } }),
  };

  // The buttons come together, or "Open chat" would be moved by those before it.
  if (isSingle === undefined) return <div className="h-8" />;
  return (
    <>
      {isHeldUp && <DisabledAgentNotice agentId={agentId} />}
      <div className="flex flex-wrap gap-2 empty:hidden">
        {(conversationId ? [...own, openChat] : own).map(({ label, isPrimary, run }) => (
          <Button
            key={label}
            look={isPrimary ? "primary" : asksItself ? "quiet" : "secondary"}
            className={cx(asksItself && "-my-1 -ml-3")}
            data-primary={isPrimary || undefined}
            disabled={isBusy}
            onClick={run}
          >
            {label}
          </Button>
        ))}
      </div>
      <FailureLine>{error}</FailureLine>
    </>
  );
}

/**
 * Whether its routine comes only once, so that there is nothing to resume: the agent's work tells,
 * which the sidebar has mostly read before. Undefined until then.
 */
function useIsSingle({ kind, agentId, ref }: NeedsYouItem): boolean | undefined {
  const isRoutine = kind === "routine";
  useEffect(() => {
    if (isRoutine) useWorkStore.getState().load(agentId);
  }, [isRoutine, agentId]);
  return useWorkStore(({ byAgent, errors }) => {
    const routines = byAgent[agentId]?.routines;
    if (isRoutine && !routines && !errors[agentId]) return undefined;
    return routines?.find(({ id }) => id === ref.routineId)?.schedule.kind === "once";
  });
}

function ownActions(
  { id, kind, agentId, ref: { threadId, routineId } }: NeedsYouItem,
  limit: AutonomyStatus | null,
  isSingle: boolean,
  settleBy: (command: () => Promise<unknown>) => void,
  navigate: ReturnType<typeof useNavigate>,
): CardAction[] {
  const primary = (label: string, command: () => Promise<unknown>): CardAction => ({
    label,
    isPrimary: true,
    run: () => settleBy(command),
  });

  if (kind === "thread" && threadId) {
    const isSettled = async () =>
      (await api.needsYouList())?.items.every((waiting) => waiting.id !== id);
    const act = (action: ThreadAction) =>
      settle(() => api.threadAction(threadId, action), isSettled);
    return [
      primary("Resume", () => act("resume")),
      { label: "Close thread", run: () => settleBy(() => act("close")) },
    ];
  }
  if (kind === "routine" && routineId) {
    const { runRoutine, updateRoutine } = useWorkStore.getState();
    if (isSingle) {
      const openWork = () =>
        navigate({ to: "/agents/$id", params: { id: agentId }, search: { tab: "work" } });
      return [
        primary("Run now", () => runRoutine(agentId, routineId)),
        // It may be done by now, or have another time.
        { label: "Open routine", run: openWork },
      ];
    }
    const resume = () => updateRoutine(agentId, routineId, { state: "active" }, "resume");
    return [primary("Resume routine", resume)];
  }
  if (kind === "account_needs_reauth") {
    const openConnectors = () => navigate({ to: "/settings/connectors" });
    return [{ label: "Open Connectors", isPrimary: true, run: openConnectors }];
  }
  if (kind !== "limit") return [];
  const { snooze } = useNeedsYouStore.getState();
  const reset = localClock(limit?.resetsAt);
  const wait: CardAction =
    limit && reset
      ? { label: `Wait until ${reset}`, run: () => snooze(id, Date.parse(limit.resetsAt)) }
      : { label: "Wait 1 hour", run: () => snooze(id, Date.now() + HOUR_MS) };
  if (!limit) return [wait];
  const { label, patch } = limitRaise(limit);
  return [primary(label, () => raiseLimits(agentId, patch)), wait];
}

/** A limit that was raised higher elsewhere stays: the card may be older than that. */
const raiseLimits = (agentId: string, patch: AutonomyPatch): Promise<void> =>
  useWorkStore.getState().setLimit(agentId, (held) => {
    const raised = Object.entries(patch).map(([limit, amount]) => [
      limit,
      Math.max(amount, held?.[limit as "dailyLimitUsd" | "dailyLimitTokens"] ?? 0),
    ]);
    return Object.fromEntries(raised);
  });
