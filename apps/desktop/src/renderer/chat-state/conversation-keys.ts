import type { ConversationRef, ConversationSummary } from "../../shared/conversations.ts";

import type { DraftOwner } from "../drafts/drafts.ts";

/** Names a conversation in every record that the page keeps by conversation. */
export type ConversationKey = string;

export const conversationKey = ({ origin, id }: ConversationRef): ConversationKey =>
  `${origin}:${id}`;

export function conversationRefFromKey(key: ConversationKey): ConversationRef {
  const colon = key.indexOf(":");
  return { id: key.slice(colon + 1), origin: key.slice(0, colon) as ConversationRef["origin"] };
}

export const keyOrNull = (ref: ConversationRef | null): ConversationKey | null =>
  ref && conversationKey(ref);

export const refFor = ({ id, origin }: ConversationSummary): ConversationRef => ({ id, origin });

/** What the user types for a conversation's own parts goes with it. */
export const draftOwner = (key: ConversationKey | null): DraftOwner => `conversation:${key}`;

export const conversationOfDrafts = (owner: string): ConversationKey =>
  owner.slice("conversation:".length);

export const sameConversation = (summary: ConversationRef, ref: ConversationRef): boolean =>
  summary.id === ref.id && summary.origin === ref.origin;

/** The conversation that a frame of the HQ belongs to. */
export const hqConversation = (id: string): ConversationRef => ({ id, origin: "gateway" });
