import { X } from "lucide-react";
import { queuePauseNotice } from "../../chat-state/chat-store/summaries.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { Button } from "../../ui/button.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import { DELIVERIES } from "../composer/delivery-chooser.tsx";
import { type DraftStore, joined } from "../composer/draft.ts";
import { Thumbnails } from "../composer/thumbnails.tsx";
import { messageBox } from "../keyboard/keyboard-home.ts";
import { sendAgain, takeBack } from "./carrier.ts";
import { type HeldMessage, useHeldMessages } from "./held-messages.ts";
import {
  changeOutgoing,
  isBack,
  NOT_SENT,
  type OutgoingMessage,
  replyOnShow,
  WAITED,
} from "./outbox.ts";

interface UnsentMessagesProps {
  conversationKey: ConversationKey;
  /** Where a message goes that the user wants to change; none in a chat that takes nothing any more. */
  draft?: DraftStore;
}

/** Messages that came back or are held up, each with the reason, apart from what is being written. */
export function UnsentMessages({ conversationKey: key, draft }: UnsentMessagesProps) {
  const held = useHeldMessages(key);
  const pause = useChatStore(({ projections }) => queuePauseNotice(projections[key]));
  if (held.length === 0) {
    return (
      pause && (
        <p role="status" className="text-small text-warn">
          {pause}
        </p>
      )
    );
  }
  return (
    <ul
      aria-label={NOT_SENT}
      className="max-h-[min(20rem,40vh)] min-h-18 divide-y divide-line overflow-y-auto rounded-card bg-panel ring-1 ring-line ring-inset"
    >
      {held.map((message, index) => {
        const isTold = isFirst(message, index, held);
        const isRefused = isBack(message);
        const text = <MessageText message={message} />;
        const reason = (
          <p
            // It was said when the message came back.
            role={isRefused ? undefined : "status"}
            className={`relative text-small ${isRefused ? "text-bad" : "text-ink-muted"}`}
          >
            {/* Who hears it doesn't see where it stands. */}
            {message.question && <span className="sr-only">{NOT_SENT}:&nbsp;</span>}
            {message.reason}
          </p>
        );
        return (
          <li key={message.id} className="flex flex-col gap-1.5 py-2 pr-2 pl-3.5">
            {isTold && text}
            <div className="flex flex-wrap items-center gap-1">
              <div className="wrap-anywhere min-w-0 grow basis-48">{isTold ? reason : text}</div>
              {draft && isRefused && isTold && (
                <Button size="small" onClick={() => sendAgain(key, withSameReason(held, index))}>
                  Send again
                </Button>
              )}
              {draft && (
                <Button look="quiet" size="small" onClick={() => edit(key, message, draft)}>
                  Edit
                </Button>
              )}
              <IconButton
                label="Discard message"
                size="small"
                onClick={() => takeBack(key, message.id)}
              >
                <X />
              </IconButton>
            </div>
            {message.question && <DeliveryChoice conversationKey={key} message={message} />}
          </li>
        );
      })}
    </ul>
  );
}

/**
 * A reason that the message above has too is said once, and so is what can be done about it. That goes
 * for what came back with it as well.
 */
const isFirst = ({ reason }: HeldMessage, index: number, held: readonly HeldMessage[]): boolean =>
  index === 0 || (reason !== held[index - 1]?.reason && reason !== WAITED);

function withSameReason(held: readonly HeldMessage[], first: number): readonly HeldMessage[] {
  const end = held.findIndex((message, index) => index > first && isFirst(message, index, held));
  return held.slice(first, end < 0 ? held.length : end);
}

function edit(key: ConversationKey, message: HeldMessage, draft: DraftStore): void {
  takeBack(key, message.id);
  draft.setState(joined(message, draft.getState()));
  messageBox.current?.focus();
}

function MessageText({ message: { text, images } }: { message: OutgoingMessage }) {
  return (
    <>
      {text && (
        <p dir="auto" className="wrap-anywhere line-clamp-3">
          {text}
        </p>
      )}
      <Thumbnails images={images} name="Unsent attachment" />
    </>
  );
}

/** It stands beside the message box and takes no key: the user may be writing the next message. */
function DeliveryChoice({
  conversationKey: key,
  message: { id, question },
}: Pick<UnsentMessagesProps, "conversationKey"> & { message: OutgoingMessage }) {
  return DELIVERIES.map(({ delivery, name, effect }) => {
    const isSuggested = question?.suggested === delivery;
    return (
      <div key={delivery} className="flex items-center gap-2.5 text-ink-muted text-small">
        <Button
          size="small"
          look={isSuggested ? "primary" : "secondary"}
          aria-label={isSuggested ? `${name} (suggested)` : name}
          onClick={() =>
            changeOutgoing(id, { delivery, aimedAt: replyOnShow(key), question: undefined })
          }
          className="w-24"
        >
          {name}
        </Button>
        {effect}
      </div>
    );
  });
}
