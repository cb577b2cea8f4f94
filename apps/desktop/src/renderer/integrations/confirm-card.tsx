import { Check, CircleMinus, Clock, Send, Trash2, TriangleAlert } from "lucide-react";
import { type ReactNode, type Ref, useEffect, useId, useRef, useState } from "react";
import type { HeldAction } from "../../shared/connected-accounts.ts";
import { focusUnlessWriting } from "../hands/focus-unless-writing.ts";
import { keepHeight } from "../hands/what-goes.ts";
import { useConnectedAccountsStore } from "../hq-state/connected-accounts-store.ts";
import { useNow } from "../lib/use-now.ts";
import { cx } from "../ui/cx.ts";
import { SectionHeading } from "../ui/section-heading.tsx";
import { Spinner } from "../ui/spinner.tsx";
import { ActionQuestion } from "./action-question.tsx";
import {
  type ActionCard,
  accountLine,
  actionCard,
  type OutcomeTone,
  timeLeft,
} from "./action-words.ts";
import { CardIcon } from "./card-icon.tsx";

interface ConfirmCardProps {
  action: HeldAction;
  /** In the inbox the card around it names the action. */
  place: "chat" | "account" | "needs-you";
  /** What the agent wants to do: where the keyboard enters the card while it asks. */
  entryRef?: Ref<HTMLDivElement>;
}

/** A send or a delete that waits for the user's yes, and afterwards what became of it. */
export function ConfirmCard({ action, place, entryRef }: ConfirmCardProps) {
  const account = useConnectedAccountsStore(({ snapshot }) =>
    snapshot?.accounts.find(({ id }) => id === action.accountId),
  );
  const card = useActionCard(action, account?.label);
  const titleId = useId();
  const status = useRef<HTMLParagraphElement>(null);
  const [isAnswered, setAnswered] = useState(false);
  const [hasAsked] = useState(card.asking);
  const hasHeader = place !== "needs-you";
  const line = accountLine(account, action.title);

  // The pressed button is gone by then. The user may be reading elsewhere, so nothing scrolls.
  useEffect(() => {
    if (isAnswered && !card.asking) focusUnlessWriting(status.current, { preventScroll: true });
  }, [isAnswered, card.asking]);

  return (
    <article
      ref={hasAsked ? keepHeight : undefined}
      aria-labelledby={hasHeader ? titleId : undefined}
      className={cx(
        "relative flex gap-3",
        place === "chat" && "rounded-card bg-panel p-4 ring-1 ring-inset",
        place === "chat" && (card.asking ? "ring-accent/50" : "ring-line"),
      )}
    >
      {hasHeader && <CardIcon icon={action.effect === "delete" ? Trash2 : Send} />}
      <div className="flex min-w-0 flex-1 flex-col gap-3 text-ui">
        <div className="flex flex-wrap items-start justify-between gap-x-4 gap-y-1">
          <div className="wrap-anywhere min-w-0 empty:hidden">
            {hasHeader && (
              <>
                <SectionHeading as={place === "chat" ? "h2" : "h5"} id={titleId}>
                  {action.title}
                </SectionHeading>
                <p className="text-ink-faint text-small">{action.agentName}</p>
              </>
            )}
            {line && <p className="text-ink-muted text-small">{line}</p>}
          </div>
          {card.asking && card.msLeft > 0 && <TimeLeft ms={card.msLeft} />}
          <p
            ref={status}
            // What became of one that was answered before only stands there.
            role={hasAsked ? "status" : undefined}
            tabIndex={-1}
            className={card.asking ? "sr-only" : "flex items-center gap-1.5 outline-none"}
          >
            {!card.asking && TONE[card.tone]}
            {!card.asking && card.text}
          </p>
        </div>
        {card.asking && (
          <ActionQuestion
            key={action.id}
            action={action}
            entryRef={entryRef}
            onAnswered={() => setAnswered(true)}
          />
        )}
      </div>
    </article>
  );
}

/** Nobody tells the card that its time has run out, so it watches the clock itself. */
function useActionCard(action: HeldAction, accountLabel: string | undefined): ActionCard {
  const serverOffset = useConnectedAccountsStore((state) => state.serverOffset);
  const isAnswering = useConnectedAccountsStore(({ answering }) => action.id in answering);
  const isPending = action.status === "pending";
  const card = actionCard(action, accountLabel, useNow(isPending) + serverOffset);
  // The answer may have been in time: only the HQ knows what becomes of the action.
  return isPending && isAnswering && !card.asking ? { asking: true, msLeft: 0 } : card;
}

function TimeLeft({ ms }: { ms: number }) {
  const [shown, spoken] = [timeLeft(ms, false), timeLeft(ms, true)];
  return (
    <p className="flex items-center gap-1.5 text-ink-faint text-small">
      <Clock aria-hidden="true" className="size-3.5" />
      <span aria-hidden={shown !== spoken}>{shown}</span>
      {shown !== spoken && <span className="sr-only">{spoken}</span>}
    </p>
  );
}

const TONE: Record<OutcomeTone, ReactNode> = {
  neutral: <CircleMinus aria-hidden="true" className="size-4 shrink-0 text-ink-faint" />,
  busy: <Spinner />,
  success: <Check aria-hidden="true" className="size-4 shrink-0 text-good" />,
  attention: <TriangleAlert aria-hidden="true" className="size-4 shrink-0 text-warn" />,
};
