import { useNavigate } from "@tanstack/react-router";
import { ArrowRight, MessageSquare, Plus } from "lucide-react";
import { type ReactNode, useEffect } from "react";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import {
  isUnusedConversation,
  takesNewConversations,
} from "../../chat-state/chat-store/summaries.ts";
import { splitArchived } from "../../chat-state/chats-by-agent.ts";
import { showChat } from "../../chat-state/show-chat.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { agentListStatus, useAgentsStore } from "../../hq-state/agents-store.ts";
import { useNowForAges } from "../../lib/use-now.ts";
import { useModelLabel } from "../../providers/use-available-models.ts";
import { AppVersion } from "../../ui/app-version.tsx";
import { Button } from "../../ui/button.tsx";
import { CHAT_COLUMN_CLASS } from "../../ui/chat-column.ts";
import { choiceClass } from "../../ui/choice.ts";
import { cx } from "../../ui/cx.ts";
import { EmptyState } from "../../ui/empty-state.tsx";
import { Kbd } from "../../ui/kbd.tsx";
import { HqAtNight } from "../../ui/pixel-scenes.tsx";
import { LABEL_CLASS } from "../../ui/section-heading.tsx";
import { relativeTime } from "../../words/times.ts";
import { NOT_SENT, useHoldsReturned } from "../outbox/outbox.ts";
import { useChatList } from "../use-chat-list.ts";

const RECENT_CHATS = 3;

interface EmptyChatProps {
  agents: readonly AgentRecord[];
  onStart: (agentId: string) => void;
}

/** No chat is on show: the ways to one. */
export function EmptyChatState({ agents, onStart }: EmptyChatProps) {
  const recent = splitArchived(useChatList())
    .active.filter((chat) => !isUnusedConversation(chat))
    .slice(0, RECENT_CHATS);
  // Chats that were put away may fill the first pages.
  const goesOn = useChatStore((state) => state.nextConversationCursor);
  const generation = useChatStore((state) => state.conversationListGeneration);
  const mayLack = recent.length < RECENT_CHATS && goesOn !== null;
  // With a new first page an HQ that was away answers again.
  // biome-ignore lint/correctness/useExhaustiveDependencies: one page after the other
  useEffect(() => {
    if (!mayLack) return;
    useChatStore
      .getState()
      .loadMoreConversations()
      .catch(() => {});
  }, [mayLack, goesOn, generation]);
  const canStart = useChatStore(takesNewConversations);
  const modelLabel = useModelLabel();
  const now = useNowForAges(recent[0]?.updatedAt);
  return (
    <div className="flex min-h-0 flex-1 scroll-pb-18 flex-col overflow-y-auto px-4 [scrollbar-gutter:stable_both-edges]">
      <div
        className={`${CHAT_COLUMN_CLASS} @container my-auto flex flex-col items-center gap-6 py-6`}
      >
        <div className="flex flex-col items-center gap-3">
          <HqAtNight scale={4} />
          <AppVersion />
        </div>
        {agents.length === 0 ? (
          <NoAgents />
        ) : (
          <>
            <div
              className={cx(
                "grid w-full gap-6",
                recent.length > 0 ? "@md:grid-cols-2" : "max-w-xs",
              )}
            >
              {recent.length > 0 && (
                <List title="Recent">
                  {recent.map((chat) => (
                    <RecentChat key={chat.id} chat={chat} now={now} />
                  ))}
                </List>
              )}
              <List title={recent.length > 0 ? "Start with" : "Start a conversation with"}>
                {agents.map(({ id, name, config }) => (
                  <Entry
                    key={id}
                    title={name}
                    detail={modelLabel(config?.model ?? "")}
                    mark={
                      <ArrowRight className="transition-transform duration-100 group-hover:translate-x-0.5" />
                    }
                    disabled={!canStart}
                    onClick={() => onStart(id)}
                  />
                ))}
              </List>
            </div>
            <p className="sticky bottom-0 -my-6 w-full bg-linear-to-t from-70% from-canvas py-6 text-center text-ink-faint text-small">
              or press <Kbd>⌘T</Kbd> for the full agent picker
            </p>
          </>
        )}
      </div>
    </div>
  );
}

function NoAgents() {
  const status = useAgentsStore(agentListStatus);
  const error = useAgentsStore((state) => state.error);
  const retry = useAgentsStore((state) => state.loadAgents);
  const navigate = useNavigate();
  if (status === "loading") return null;
  if (status === "failed") {
    return (
      <div role="alert">
        <EmptyState
          title="Your agents did not load."
          action={<Button onClick={retry}>Try again</Button>}
        >
          {error}
        </EmptyState>
      </div>
    );
  }
  return (
    <EmptyState
      title="You don't have any agents yet. Deploy one to start a conversation."
      action={
        <Button look="primary" onClick={() => navigate({ to: "/agents" })}>
          <Plus className="size-4" />
          Deploy an agent
        </Button>
      }
    />
  );
}

function RecentChat({ chat, now }: { chat: ConversationSummary; now: number }) {
  return (
    <Entry
      icon={<MessageSquare />}
      title={chat.title}
      detail={useHoldsReturned(chat.id) ? NOT_SENT : chat.agentName}
      time={relativeTime(chat.updatedAt, now)}
      onClick={() => showChat(chat.id)}
    />
  );
}

function List({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="min-w-0">
      <h2 className={`${LABEL_CLASS} mb-2`}>{title}</h2>
      <ul className="flex flex-col gap-1.5">{children}</ul>
    </section>
  );
}

interface EntryProps {
  icon?: ReactNode;
  title: string;
  detail: string;
  /** Stays whole where the detail is cut. */
  time?: string;
  mark?: ReactNode;
  disabled?: boolean;
  onClick: () => void;
}

function Entry({ icon, title, detail, time, mark, disabled, onClick }: EntryProps) {
  return (
    <li>
      <button
        type="button"
        title={title}
        disabled={disabled}
        onClick={onClick}
        className={cx(
          choiceClass,
          "group flex min-h-13 w-full items-center gap-3 px-3 py-2 [&_svg]:size-4 [&_svg]:shrink-0 [&_svg]:text-ink-faint",
        )}
      >
        {icon}
        <span className="min-w-0 flex-1">
          <span className="block truncate font-medium">{title}</span>
          <span className="flex text-ink-muted text-small">
            <span className="truncate">{detail}</span>
            {time && (
              <span className="shrink-0 whitespace-pre">{detail ? ` · ${time}` : time}</span>
            )}
          </span>
        </span>
        {mark}
      </button>
    </li>
  );
}
