import {
  Bell,
  CalendarX,
  CirclePause,
  Gauge,
  Hand,
  KeyRound,
  type LucideIcon,
  MessageCircleQuestionMark,
  Target,
} from "lucide-react";
import { memo, useCallback, useEffect, useEffectEvent, useId, useRef, useState } from "react";
import type { AutonomyStatus, NeedsYouItem, NeedsYouKind } from "../../../shared/work.ts";
import { useRead } from "../../asking/use-read.ts";
import { onceSeenFor } from "../../asking/while-seen.ts";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import { threadResumeNote } from "../../chat-state/thread-words.ts";
import { useChatsAtHand } from "../../chat-state/use-chats-at-hand.ts";
import { currentAgentName, useAgentsStore, useDisabledAgent } from "../../hq-state/agents-store.ts";
import { useConnectedAccountsStore } from "../../hq-state/connected-accounts-store.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { CardIcon } from "../../integrations/card-icon.tsx";
import { ConfirmCard } from "../../integrations/confirm-card.tsx";
import { api } from "../../lib/api.ts";
import { useNowForAges } from "../../lib/use-now.ts";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { dotted } from "../../words/dotted.ts";
import { ago } from "../../words/times.ts";
import { useChatTitle } from "../use-chat-title.ts";
import { CardActions } from "./card-actions.tsx";
import { onCardKey } from "./card-keys.ts";
import { cardTitle, usageLine } from "./inbox-words.ts";
import { NeedsYouQuestion } from "./needs-you-question.tsx";
import { useIsNear } from "./use-is-near.ts";

const KIND_ICON: Readonly<Record<NeedsYouKind, LucideIcon>> = {
  question: MessageCircleQuestionMark,
  goal: Target,
  limit: Gauge,
  thread: CirclePause,
  routine: CalendarX,
  account_needs_reauth: KeyRound,
  confirm_action: Hand,
};

/** Long enough to read what became of a held action. */
const OUTCOME_SHOWN_MS = 3000;

/** An action that failed, or of which nobody knows, stays for as long as the page does. */
const PLAIN_OUTCOMES = ["sent", "denied", "cancelled"];

interface NeedsYouCardProps {
  item: NeedsYouItem;
  isCurrent: boolean;
  onFocus: (card: HTMLElement) => void;
  /** The outcome of its held action has been shown. */
  onRelease: (id: string) => void;
}

/** One key moves the focus among hundreds: only the two cards that it concerns are drawn anew. */
export const NeedsYouCard = memo(function NeedsYouCard(props: NeedsYouCardProps) {
  const { item, isCurrent, onFocus, onRelease } = props;
  const { id, kind, agentId, conversationId, createdAt, ref } = item;
  const isOff = useDisabledAgent(agentId) !== undefined;
  const agentName = useAgentsStore((state) => currentAgentName(state, item));
  const titleId = useId();
  const card = useRef<HTMLLIElement>(null);
  const entry = useRef<HTMLDivElement>(null);
  const chatTitle = useChatTitle(conversationId);
  // A question's chat is opened anyway.
  const isNear = useIsNear(card);
  useChatsAtHand(isNear && kind !== "question" ? [conversationId] : []);
  const now = useNowForAges();
  const limit = useLimitStatus(item);
  const held = useHeldAction(item, () => onRelease(id));
  const [hasQuestion, setHasQuestion] = useState(false);

  return (
    <li
      ref={card}
      data-row-key={id}
      aria-labelledby={titleId}
      tabIndex={isCurrent ? 0 : -1}
      onFocus={({ currentTarget }) => onFocus(currentTarget)}
      onKeyDown={(event) => onCardKey(event, entry.current)}
      className="wrap-anywhere flex gap-3 rounded-card bg-panel p-4 ring-1 ring-line ring-inset"
    >
      <CardIcon icon={KIND_ICON[kind] ?? Bell} />
      <div className="flex min-w-0 flex-1 flex-col gap-3">
        <div className="-mt-0.5">
          <SectionHeading id={titleId}>{cardTitle(item)}</SectionHeading>
          <p className="text-ink-faint text-small">
            {dotted(agentName, chatTitle, ago(createdAt, now))}
          </p>
        </div>
        {kind === "thread" && ref.threadId && <ResumeNote threadId={ref.threadId} />}
        {kind === "question" && conversationId && ref.toolCallId && (
          <NeedsYouQuestion
            itemId={id}
            conversationId={conversationId}
            toolCallId={ref.toolCallId}
            card={card}
            isNear={isNear}
            onAvailable={setHasQuestion}
          />
        )}
        {limit && !isOff && <p className="text-ink-muted">{usageLine(limit)}</p>}
        {held && <ConfirmCard action={held} place="needs-you" entryRef={entry} />}
        <CardActions item={item} limit={limit} asksItself={hasQuestion || held !== undefined} />
      </div>
    </li>
  );
});

function ResumeNote({ threadId }: { threadId: string }) {
  const thread = useThreadStore(({ details }) => details[threadId]?.thread);
  useEffect(() => void useThreadStore.getState().load(threadId), [threadId]);
  const note = thread?.state === "paused" && threadResumeNote(thread);
  return note && <p className="text-ink-muted">{note}</p>;
}

function useLimitStatus(item: NeedsYouItem): AutonomyStatus | null {
  const { kind, agentId } = item;
  // Anew when the item has changed: a limit that was raised elsewhere may have been reached again.
  const read = useCallback(
    async () => (item.kind === "limit" ? api.autonomyGet(item.agentId) : null),
    [item],
  );
  const { value } = useRead(read);
  // The sidebar has mostly read it before.
  const known = useWorkStore(({ byAgent }) => byAgent[agentId]?.autonomy);
  // Without it the card offers to wait.
  return value ?? (kind === "limit" && known?.limitReached ? known : null);
}

function useHeldAction({ kind, ref }: NeedsYouItem, onOutcomeShown: () => void) {
  const action = useConnectedAccountsStore(({ snapshot }) =>
    kind === "confirm_action" ? snapshot?.actions.find(({ id }) => id === ref.actionId) : undefined,
  );

  const status = action?.status ?? "pending";
  const tellShown = useEffectEvent(onOutcomeShown);
  useEffect(() => {
    if (!PLAIN_OUTCOMES.includes(status)) return;
    return onceSeenFor(OUTCOME_SHOWN_MS, () => tellShown());
  }, [status]);
  return action;
}
