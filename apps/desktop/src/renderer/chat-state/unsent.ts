import { draftedFields, draftKey, ownersOf, PICTURES, readDraft } from "../hq-state/drafts.ts";
import { type ConversationKey, conversationOfDrafts, draftOwner } from "./conversation-keys.ts";

/** Of what the page keeps for a chat, what the user has written to the agent. */
const FIELDS = ["message", PICTURES, "outbox"];

export const holdsWords = (key: ConversationKey): boolean =>
  draftedFields(draftOwner(key)).some((field) => FIELDS.includes(field));

export const chatsWithWords = (): ConversationKey[] =>
  FIELDS.flatMap(ownersOf).map(conversationOfDrafts);

/** Whether the chat has messages that the HQ hasn't taken yet. */
export const holdsUnsent = (key: ConversationKey): boolean =>
  draftedFields(draftOwner(key)).includes("outbox");

/** Whether one of them still leaves by itself. */
export const isSentIn = (key: ConversationKey): boolean =>
  readDraft<readonly { readonly returned?: string }[]>(
    draftKey(draftOwner(key), "outbox"),
    [],
  ).some(({ returned }) => returned === undefined);
