import { comingChatKey } from "../../chat-state/coming-chat.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useHqCapability } from "../../hq-state/use-hq-capability.ts";
import { UnsentMessages } from "../outbox/unsent-messages.tsx";
import type { SelectedChat } from "../selected-chat.ts";
import { ArchivedChatBar } from "./archived-chat-bar.tsx";
import { ChatComposer } from "./composer.tsx";
import { draftFor, NO_CONVERSATION } from "./conversation-drafts.ts";

const WRITE = "Type a message…";

/** Where the user writes, or why the conversation takes nothing any more. */
export function MessageBox({ chat }: { chat: SelectedChat | null }) {
  const isOnline = useChatStore((state) => state.gatewayOnline);
  const comingKey = useChatStore(comingChatKey);
  const archives = useHqCapability("chat-archive-v1");

  if (archives && chat?.status === "archived") {
    return (
      <>
        <UnsentMessages conversationKey={chat.key} />
        <ArchivedChatBar key={chat.key} conversation={chat.key} canRestore={chat.canRestore} />
      </>
    );
  }
  const conversationKey = comingKey ?? chat?.key ?? NO_CONVERSATION;
  // After a start the list, which tells whether the HQ is there, may come later than the chat itself.
  const isListed = chat?.row !== undefined;
  const isAway = isListed && (!isOnline || chat.row.offline);
  return (
    <ChatComposer
      key={fieldKey(conversationKey)}
      conversationKey={conversationKey}
      activeTurnId={chat?.activeTurnId ?? null}
      // The line may drop in the middle of a sentence, which the user goes on writing.
      isEditable={comingKey !== null || (chat !== null && (!isListed || isAway || chat.isEditable))}
      placeholder={comingKey ? WRITE : placeholderFor(chat, isAway)}
    />
  );
}

/**
 * What is written for a coming chat goes over to it, and its field with it: in another one an input
 * method would begin the word anew in its middle.
 */
const fieldKey = (conversation: ConversationKey): string => draftFor(conversation).getState().id;

function placeholderFor(chat: SelectedChat | null, isAway: boolean): string {
  if (!chat) return "Select a conversation first";
  // What is written while the HQ is away goes out once it is back.
  if (chat.status === "archived" && !isAway) return "This conversation is read-only";
  return WRITE;
}
