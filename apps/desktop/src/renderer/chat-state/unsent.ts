import { draftedFields, draftKey, ownersOf, PICTURES, readDraft } from "../drafts/drafts.ts";
import { type ConversationKey, conversationOfDrafts, draftOwner } from "./conversation-keys.ts";

/** Of what the page keeps for a chat, what the user has written to the agent. */
const FIELDS = ["message", PICTURES, "outbox"];

export const holdsWords = (key: ConversationKey): boolean =>
  draftedFields(draftOwner(key)).some((field) => FIELDS.includes(field));

export const chatsWithWords = (): ConversationKey[] =>
  FIELDS.flatMap(ownersOf).map(conversationOfDrafts);

/** The messages of a chat that the HQ hasn't taken yet. */
const unsentIn = (key: ConversationKey): readonly { readonly returned?: string }[] =>
  readDraft(draftKey(draftOwner(key), "outbox"), []);

export const holdsUnsent = (key: ConversationKey): boolean => unsentIn(key).length > 0;

/** Whether one of them still leaves by itself. */
export const isSentIn = (key: ConversationKey): boolean =>
  unsentIn(key).some(({ returned }) => returned === undefined);
