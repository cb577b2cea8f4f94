import type { ConversationMessage } from "../../../shared/conversations.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import { type ConversationProjection, type LiveSegment, UNPLACED_ORDINAL } from "./model.ts";
import { entryId } from "./timeline.ts";

/** All that is known of a message as soon as it is on screen. */
export type ShownMessage = Omit<ConversationMessage, "conversationId" | "createdAt" | "updatedAt">;

/**
 * A conversation's messages from top to bottom. A reply that the HQ hasn't stored yet is there with
 * the events that have arrived.
 */
export const messagesInOrder = memoByIdentity(
  ({ timeline, messages, liveSegments }: ConversationProjection): readonly ShownMessage[] =>
    timeline.flatMap((entry) => {
      const id = entryId(entry);
      const segment = liveSegments.get(id);
      return messages.get(id) ?? (segment ? liveMessage(segment) : []);
    }),
);

const liveMessage = memoByIdentity(
  ({ assistantMessageId, runId, segmentTurnId, events, status }: LiveSegment): ShownMessage => ({
    id: assistantMessageId,
    turnId: segmentTurnId,
    runId,
    segmentIndex: 0,
    ordinal: UNPLACED_ORDINAL,
    role: "assistant",
    status,
    content: { type: "assistant", events },
  }),
);
