import type { ConversationRef } from "../../shared/conversations.ts";
import type { DraftOwner } from "../drafts/drafts.ts";

/** A chat's id, or what stands for one that the HQ hasn't made yet. */
export type ConversationKey = string;

/** As the bridge names a chat. */
export const refOf = (id: ConversationKey): ConversationRef => ({ id, origin: "gateway" });

const OF_CHAT = "conversation:gateway:";

/** What the user types for a conversation's own parts goes with it. */
export const draftOwner = (key: ConversationKey | null): DraftOwner => `${OF_CHAT}${key}`;

export const conversationOfDrafts = (owner: string): ConversationKey => owner.slice(OF_CHAT.length);
