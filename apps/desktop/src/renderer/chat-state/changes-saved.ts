import { whenSaved } from "../hq-state/changes-under-way.ts";
import type { ChatState } from "./chat-store/state.ts";
import { summaryOf } from "./chat-store/summaries.ts";
import type { ConversationKey } from "./conversation-keys.ts";

const UNSAVED =
  "This message was not sent, because a change that you made before it was not saved.";

/**
 * Whoever has just chosen another model, folder or effort means the next message for that. So it waits
 * until the HQ has saved it, and doesn't go out where that fails.
 */
export async function changesSaved(
  state: ChatState,
  key: ConversationKey,
  sentAt = Date.now(),
): Promise<void> {
  await whenSaved(sentAt, key, summaryOf(state, key)?.agentId ?? "").catch(() => {
    const apiError = { code: "unavailable", error: UNSAVED, retryable: false };
    throw Object.assign(new Error(UNSAVED), { apiError });
  });
}
