import type { MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import type { ChatContext } from "./context.ts";

/**
 * Takes in the frame by which the HQ acknowledged a command of this window. False when the
 * conversation was closed, opened anew or purged meanwhile: then its next reading shows the command.
 */
export async function acknowledge(
  { get, change }: Pick<ChatContext, "get" | "change">,
  key: ConversationKey,
  isOpen: () => boolean,
  frame: MobileSequencedFrame,
): Promise<boolean> {
  if (!isOpen()) return false;
  // Should a re-read fail that the frame calls for, the command still isn't to be sent again.
  await get()
    .applyFrame(frame)
    .catch(() => {});
  if (get().commandIssuesByConversation[key]?.commandId === frame.id) {
    change(key, { commandIssuesByConversation: undefined });
  }
  return true;
}
