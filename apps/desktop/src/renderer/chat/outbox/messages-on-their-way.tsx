import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import {
  type ConversationProjection,
  optimisticMessageId,
} from "../../chat-state/projection/model.ts";
import { UserBubble } from "../../transcript/messages/user-bubble.tsx";
import { useOutgoing } from "./outbox.ts";

interface MessagesOnTheirWayProps {
  conversationKey: ConversationKey;
  projection: ConversationProjection;
}

/** What the user has sent stands in the chat at once, before the HQ or the conversation has it. */
export function MessagesOnTheirWay({ conversationKey, projection }: MessagesOnTheirWayProps) {
  const messages = useOutgoing(conversationKey).filter(
    ({ returned, command }) =>
      returned === undefined &&
      !(command && projection.messages.has(optimisticMessageId(command.inputId))),
  );
  return messages.map(({ id, text, images }) => (
    <div key={id} className="mt-5">
      <UserBubble text={text} images={images} badge={null} />
    </div>
  ));
}
