import type { MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type { ConversationRef } from "../../../shared/conversations.ts";
import { conversationKey } from "../conversation-keys.ts";
import type { ChatContext } from "./context.ts";

/**
 * Takes in the frame by which the HQ acknowledged a command of this window. False when the
 * conversation was closed, opened anew or purged meanwhile: then its next reading shows the command.
 */
export async function acknowledge(
  { get, change, inner }: Pick<ChatContext, "get" | "change" | "inner">,
  ref: ConversationRef,
  openGeneration: number,
  frame: MobileSequencedFrame,
): Promise<boolean> {
  const key = conversationKey(ref);
  const isOpen = get().projections[key] !== undefined && inner.isHeld(key);
  if (!isOpen || inner.generationOf(key) !== openGeneration) return false;
  // Should a re-read fail that the frame calls for, the command still isn't to be sent again.
  await get()
    .applyFrame(frame)
    .catch(() => {});
  if (get().commandIssuesByConversation[key]?.commandId === frame.id) {
    change(key, { commandIssuesByConversation: undefined });
  }
  return true;
}
