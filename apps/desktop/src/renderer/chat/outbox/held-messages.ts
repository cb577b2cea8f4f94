import { queuePauseNotice } from "../../chat-state/chat-store/summaries.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useNow } from "../../lib/use-now.ts";
import { type OutgoingMessage, useOutgoing } from "./outbox.ts";

export interface HeldMessage extends OutgoingMessage {
  /** Why it hasn't arrived, as it stands now. */
  readonly reason: string;
}

/** What an HQ takes longer for is told. */
const PATIENCE_MS = 10_000;
const UNCONFIRMED = "Your HQ has not confirmed this message yet.";

/** Messages that came back or are held up. They stand above the message box, and not in the chat. */
export function useHeldMessages(key: ConversationKey): readonly HeldMessage[] {
  const messages = useOutgoing(key);
  const now = useNow(messages.length > 0);
  const isOnline = useChatStore((state) => state.gatewayOnline);
  const pause = useChatStore(({ projections }) => queuePauseNotice(projections[key]));

  const next = messages.find(({ returned }) => returned === undefined);

  /** Null for one that is just on its way. */
  const reasonOf = (message: OutgoingMessage) => {
    const { returned, question, sentAt, lastRefusal = UNCONFIRMED } = message;
    if (returned !== undefined) return returned;
    if (question?.isClassified) return "Couldn't route this automatically.";
    if (question) return "A response is in progress";
    if (!isOnline) return "Goes out as soon as your HQ is back.";
    if (pause !== null) return pause;
    if (now - sentAt <= PATIENCE_MS) return null;
    return message === next ? lastRefusal : "Goes out after the message above.";
  };
  return messages.flatMap((message) => {
    const reason = reasonOf(message);
    return reason === null ? [] : [{ ...message, reason }];
  });
}
