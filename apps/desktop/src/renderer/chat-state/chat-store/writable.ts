import type { ConversationRef } from "../../../shared/conversations.ts";
import { sameConversation } from "../conversation-keys.ts";
import type { ProjectedConversation } from "../projection/model.ts";
import type { ChatState } from "./state.ts";
import { isIdle, summaryOf } from "./summaries.ts";

export const READ_ONLY = "This conversation is read-only";

/** The conversation, if it takes changes now; otherwise this throws the sentence that says why not. */
export function assertWritable(state: ChatState, ref: ConversationRef): ProjectedConversation {
  const summary = summaryOf(state, ref);
  if (!summary) throw new Error("Conversation not found");
  // The list needn't hold an old conversation that is open.
  const row = state.conversations.find((row) => sameConversation(row, ref));
  const isReachable = state.gatewayOnline && !row?.offline && !row?.readOnly;
  if (!isReachable || summary.status === "archived" || summary.status === "deleted") {
    throw new Error(READ_ONLY);
  }
  return summary;
}

/** Some changes also wait for the end of its run. */
export function assertMutable(state: ChatState, ref: ConversationRef): void {
  if (!isIdle(assertWritable(state, ref))) throw new Error(READ_ONLY);
}
