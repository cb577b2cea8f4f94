import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import {
  type ConversationProjection,
  optimisticMessageId,
} from "../../chat-state/projection/model.ts";
import { UserBubble } from "../../transcript/messages/user-bubble.tsx";
import { useHeldMessages } from "./held-messages.ts";
import { useOutgoing } from "./outbox.ts";

interface MessagesOnTheirWayProps {
  conversationKey: ConversationKey;
  /** None while the HQ is still making the chat. */
  projection?: ConversationProjection;
}

/** What the user has sent stands in the chat at once, before the HQ or the conversation has it. */
export function MessagesOnTheirWay({ conversationKey, projection }: MessagesOnTheirWayProps) {
  const held = new Set(useHeldMessages(conversationKey).map(({ id }) => id));
  const messages = useOutgoing(conversationKey).filter(
    ({ id, command }) =>
      !held.has(id) && !(command && projection?.messages.has(optimisticMessageId(command.inputId))),
  );
  const isEmpty = !projection || projection.timeline.length === 0;
  return messages.map(({ id, text, images }, index) => (
    <div key={id} className={isEmpty && index === 0 ? undefined : "mt-5"}>
      <UserBubble text={text} images={images} badge={null} />
    </div>
  ));
}
