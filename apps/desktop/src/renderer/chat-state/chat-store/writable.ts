import type { ConversationSummary } from "../../../shared/conversations.ts";
import { hqOffline } from "../../../shared/hq-away.ts";
import type { ConversationKey } from "../conversation-keys.ts";
import type { ProjectedConversation } from "../projection/model.ts";
import type { ChatState } from "./state.ts";
import { isIdle, rowOf, summaryOf } from "./summaries.ts";

export const READ_ONLY = "This conversation is read-only";

/** The HQ can be asked, and its own row of the conversation is at hand. */
export const isWritable = (
  { offline, status }: Pick<ConversationSummary, "status"> & { readonly offline?: boolean },
  online: boolean,
): boolean => online && !offline && status !== "archived" && status !== "deleted";

/** A conversation that can't be renamed right now. */
export const isLocked = (chat: ConversationSummary, online: boolean): boolean =>
  !isWritable(chat, online) || !isIdle(chat);

/** An archived one too: when its agent was removed, the user may want to be rid of what was said to it. */
export const isDeletable = (chat: ConversationSummary, online: boolean): boolean =>
  online && !chat.offline && chat.status !== "deleted" && isIdle(chat);

/** The conversation, if it takes changes now; otherwise this throws the sentence that says why not. */
export function assertWritable(state: ChatState, key: ConversationKey): ProjectedConversation {
  const summary = summaryOf(state, key);
  if (!summary) throw new Error("Conversation not found");
  // The list needn't hold an old conversation that is open.
  const chat = { ...rowOf(state, key), status: summary.status };
  if (!state.gatewayOnline || chat.offline) throw hqOffline();
  if (!isWritable(chat, state.gatewayOnline)) throw new Error(READ_ONLY);
  return summary;
}

/** Some changes also wait for the end of its run. */
export function assertMutable(state: ChatState, key: ConversationKey): void {
  if (!isIdle(assertWritable(state, key))) throw new Error(READ_ONLY);
}
