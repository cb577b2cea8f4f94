import type { ConversationMessage } from "../../../shared/conversations.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import type { ConversationProjection } from "./model.ts";
import { entryId } from "./timeline.ts";

/** A conversation's messages from top to bottom. */
export const messagesInOrder = memoByIdentity(
  ({ timeline, messages }: ConversationProjection): readonly ConversationMessage[] =>
    timeline.flatMap((entry) => messages.get(entryId(entry)) ?? []),
);

/** What began a run: the words of the user, a routine or another agent. */
export const firstMessageOf = (
  projection: ConversationProjection | undefined,
  runId: string | null,
): ConversationMessage | undefined =>
  projection?.messages.get(projection.firstMessageIds.get(runId ?? "") ?? "");
