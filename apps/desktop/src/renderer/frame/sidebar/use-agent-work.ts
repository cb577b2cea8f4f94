import { type RefObject, useEffect, useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import { whileSeen } from "../../asking/while-seen.ts";
import { onChatChanges } from "../../chat-state/chat-changes.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { isLikelyIdle, rememberIfIdle } from "./idle-agents.ts";

const WORK_REFRESH_MS = 60_000;
/** One agent at a time, so that many agents cost no more than a few. */
const TURN_MS = 12_000;

/**
 * Keeps the work of the agents fresh whose rows can be seen in the list, and of those that a limit
 * holds back: the office tells of them too, wherever their rows are.
 */
export function useAgentWork(list: RefObject<HTMLElement | null>): void {
  // A list that was read again with the same agents is no reason to ask for their work again.
  const ids = useAgentsStore(useShallow(({ agents }) => agents.map(({ id }) => id)));
  const readAt = useRef(new Map<string, number>());

  useEffect(() => {
    const rows = list.current;
    const isLimited = (id: string) =>
      useWorkStore.getState().byAgent[id]?.autonomy?.limitReached === true;
    const followed = () =>
      ids.filter((id, at) => isInView(rows?.children[at], rows) || isLimited(id));
    const isRead = (id: string) => id in useWorkStore.getState().byAgent;
    // A time ahead is old too: the clock was put back since.
    const ageOf = (id: string) =>
      isRead(id) ? Math.abs(Date.now() - (readAt.current.get(id) ?? 0)) : Number.POSITIVE_INFINITY;
    const read = async (id: string, how: "load" | "refresh" = "load") => {
      readAt.current.set(id, Date.now());
      await useWorkStore.getState()[how](id);
      rememberIfIdle(id);
    };

    /** The idle ones wait for their turn: they have no line to show. */
    const catchUp = () => {
      for (const id of followed()) {
        if (ageOf(id) >= WORK_REFRESH_MS && (isRead(id) || !isLikelyIdle(id))) read(id);
      }
    };
    const takeTurn = () => {
      const [oldest] = followed().toSorted((a, b) => ageOf(b) - ageOf(a));
      if (oldest && ageOf(oldest) >= WORK_REFRESH_MS) read(oldest);
    };
    // Of a limit that was reached or raised its need tells first.
    let limited = new Set<string>();
    const followLimits = () => {
      const before = limited;
      const { items } = useNeedsYouStore.getState();
      limited = new Set(items.flatMap(({ kind, agentId }) => (kind === "limit" ? agentId : [])));
      for (const id of limited.symmetricDifference(before)) read(id, "refresh");
    };
    catchUp();
    followLimits();
    const stopLimits = useNeedsYouStore.subscribe(followLimits);
    const stopTurns = whileSeen(takeTurn, TURN_MS);
    // Routines, wake-ups and usage change with a run, which shows in its chat when it ends.
    const stopChanges = onChatChanges((changes, isFirstList) => {
      // Only now it shows which of them had a chat since they were found idle.
      if (isFirstList) catchUp();
      const wanted = followed();
      // A chat that is merely listed for the first time tells nothing new of its agent.
      const ended = changes.flatMap(({ before, now }) =>
        before && now && now.status !== "running" ? now.agentId : [],
      );
      for (const id of new Set(ended)) {
        if (wanted.includes(id)) read(id, "refresh");
        else readAt.current.delete(id);
      }
    });
    rows?.addEventListener("scroll", catchUp);
    return () => {
      stopLimits();
      stopTurns();
      stopChanges();
      rows?.removeEventListener("scroll", catchUp);
    };
  }, [ids, list]);
}

function isInView(row: Element | undefined, list: HTMLElement | null): boolean {
  if (!row || !list) return false;
  const [own, frame] = [row.getBoundingClientRect(), list.getBoundingClientRect()];
  return own.bottom >= frame.top && own.top <= frame.bottom;
}
