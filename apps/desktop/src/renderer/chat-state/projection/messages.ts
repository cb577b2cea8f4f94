import type { ConversationMessage } from "../../../shared/conversations.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import type { ConversationProjection } from "./model.ts";
import { entryId } from "./timeline.ts";

/** A conversation's messages from top to bottom. */
export const messagesInOrder = memoByIdentity(
  ({ timeline, messages }: ConversationProjection): readonly ConversationMessage[] =>
    timeline.flatMap((entry) => messages.get(entryId(entry)) ?? []),
);
