import type { ConversationSummary } from "../../shared/conversations.ts";
import { say } from "../lib/say.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { refusalFor } from "./chat-errors.ts";
import { useChatStore } from "./use-chat-store.ts";

/** Offers the way back. Why that fails is said in its place: the chat's row is folded away, or gone. */
export function tellArchived(chat: ConversationSummary): void {
  const { show } = useUndoToastStore.getState();
  show(`Archived "${chat.title}".`, async () => {
    const { restoreConversation } = useChatStore.getState();
    const refusal = await restoreConversation(chat.id, "undo").catch((error) => refusalFor(error));
    if (refusal) show(refusal.sentence);
    else say(`Restored "${chat.title}".`);
  });
}
