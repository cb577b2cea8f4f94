import { Users } from "lucide-react";
import { useShallow } from "zustand/react/shallow";
import { summaryOf } from "../../chat-state/chat-store/summaries.ts";
import { useGoalStore } from "../../chat-state/goal-store.ts";
import { goalBandMode } from "../../chat-state/goal-words.ts";
import { messagesInOrder } from "../../chat-state/projection/messages.ts";
import { isReply } from "../../chat-state/projection/replies.ts";
import { subagentEventsIn, type Workers, workersOf } from "../../chat-state/subagent-groups.ts";
import { formatClusterSummary } from "../../chat-state/subagent-words.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { createHqStore } from "../../lib/hq-store.ts";
import { SubagentDots } from "../../transcript/subagents/subagent-status.tsx";
import { GoalBand } from "../goal/goal-band.tsx";
import type { SelectedChat } from "../selected-chat.ts";
import { extractLatestTodos } from "./latest-todos.ts";
import { PinnedTodoPanel } from "./pinned-todo-panel.tsx";

/** For each conversation, the call whose finished list the user has put away. */
const useDismissedTodos = createHqStore<Readonly<Record<string, string>>>(() => ({}));

/** What the agent works on, above the composer. An unfinished goal speaks for all of it. */
export function PinnedWork({ chat }: { chat: SelectedChat }) {
  const { key } = chat;
  const goal = useChatStore(useShallow((state) => summaryOf(state, key)?.goal));
  const mode = useGoalStore(({ dismissed }) => goalBandMode(goal, dismissed[key]));
  const workers = useWorkers(chat);
  const list = useChatStore(({ projections }) => {
    const projection = projections[key];
    return projection && extractLatestTodos(projection);
  });
  const isDismissed = useDismissedTodos((dismissed) => dismissed[key] === list?.callId);
  const isAbsorbed = mode === "absorb";

  return (
    <>
      {goal && mode !== "none" && (
        <GoalBand
          key={goal.id}
          chat={chat}
          goal={goal}
          workers={isAbsorbed ? workers : null}
          dismissible={mode === "above"}
        />
      )}
      {!isAbsorbed && workers && <PinnedWorkers workers={workers} />}
      {!isAbsorbed && list && list.todos.length > 0 && !isDismissed && (
        <PinnedTodoPanel
          todos={list.todos}
          isUnderWay={chat.activeTurnId !== null}
          onDismiss={() => useDismissedTodos.setState({ [key]: list.callId })}
        />
      )}
    </>
  );
}

/** The sub-agents of the run, which a steer doesn't end; its words don't draw them again. */
function useWorkers({ key, activeTurnId }: SelectedChat): Workers | null {
  const entries = useChatStore((state) => state.subagents);
  const events = useChatStore(
    useShallow(({ projections }) => {
      const projection = projections[key];
      const replies = projection ? messagesInOrder(projection).filter(isReply) : [];
      const before = replies.findLastIndex(({ runId }) => runId !== activeTurnId);
      return replies.slice(before + 1).flatMap(({ content }) => subagentEventsIn(content.events));
    }),
  );
  return workersOf(events, true, entries);
}

function PinnedWorkers({ workers }: { workers: Workers }) {
  return (
    <section
      aria-label="Sub-agents at work"
      className="flex min-h-9 shrink-0 items-center gap-2 rounded-card bg-panel px-3.5 text-ink-muted ring-1 ring-line ring-inset"
    >
      <Users aria-hidden="true" className="size-4 shrink-0" />
      <span className="shrink-0">{formatClusterSummary(workers, ["running", "waiting"])}</span>
      <SubagentDots workers={workers} />
    </section>
  );
}
