import { X } from "lucide-react";
import { queuePauseNotice } from "../../chat-state/chat-store/summaries.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { Button } from "../../ui/button.tsx";
import { IconButton } from "../../ui/icon-button.tsx";
import type { Delivery } from "../composer/delivery-choice.ts";
import { type DraftStore, joined, rewrite } from "../composer/draft.ts";
import { attachmentFromMobileImage } from "../composer/images.ts";
import { Thumbnails } from "../composer/thumbnails.tsx";
import { messageBox } from "../keyboard-home.ts";
import { sendAgain, takeBack } from "./carrier.ts";
import { type HeldMessage, useHeldMessages } from "./held-messages.ts";
import { changeOutgoing, type OutgoingMessage } from "./outbox.ts";

interface UnsentMessagesProps {
  conversationKey: ConversationKey;
  /** Where a message goes that the user wants to change. */
  draft: DraftStore;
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
  /** A reason that the message above has too is said once, and so is what can be done about it. */
  const isFirst = ({ reason }: HeldMessage, index: number) => reason !== held[index - 1]?.reason;

  const edit = (message: OutgoingMessage) => {
    takeBack(key, message.id);
    const images = message.images.map(attachmentFromMobileImage);
    rewrite(draft, joined({ text: message.text, images }, draft.getState()));
    messageBox.current?.focus();
  };
  return (
    <ul
      aria-label="Not sent yet"
      className="max-h-[min(20rem,40vh)] min-h-18 divide-y divide-line overflow-y-auto rounded-card bg-panel ring-1 ring-line ring-inset"
    >
      {held.map((message, index) => (
        <li key={message.id} className="flex flex-col gap-1.5 py-2 pr-2 pl-3.5">
          <MessageText message={message} />
          <div className="flex flex-wrap items-center gap-1">
            <p
              role={isBack(message) ? "alert" : "status"}
              className={`wrap-anywhere min-w-0 grow basis-48 text-small ${isBack(message) ? "text-bad" : "text-ink-muted"}`}
            >
              {isFirst(message, index) && message.reason}
            </p>
            {message.question && <DeliveryButtons message={message} />}
            {isBack(message) && isFirst(message, index) && (
              <Button size="small" onClick={() => sendAgain(key, message.reason)}>
                Send again
              </Button>
            )}
            <Button look="quiet" size="small" onClick={() => edit(message)}>
              Edit
            </Button>
            <IconButton
              label="Discard message"
              size="small"
              onClick={() => takeBack(key, message.id)}
            >
              <X />
            </IconButton>
          </div>
        </li>
      ))}
    </ul>
  );
}

function MessageText({ message: { text, images } }: { message: OutgoingMessage }) {
  return (
    <>
      {text && (
        <p dir="auto" className="wrap-anywhere line-clamp-3">
          {text}
        </p>
      )}
      <Thumbnails images={images.map(attachmentFromMobileImage)} name="Unsent attachment" />
    </>
  );
}

/** They stand beside the message box and take no key: the user may be writing the next message. */
function DeliveryButtons({ message: { id, question } }: { message: OutgoingMessage }) {
  const button = (delivery: Delivery, name: string) => (
    <Button
      size="small"
      look={question?.suggested === delivery ? "primary" : "secondary"}
      aria-label={question?.suggested === delivery ? `${name} (suggested)` : name}
      onClick={() => changeOutgoing(id, { delivery, question: undefined })}
    >
      {name}
    </Button>
  );
  return (
    <>
      {button("steer", "Steer")}
      {button("followUp", "Follow Up")}
    </>
  );
}

const isBack = ({ returned }: OutgoingMessage): boolean => returned !== undefined;
