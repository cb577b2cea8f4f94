import type { PendingInput } from "../../../shared/chat-frames.ts";
import type { ConversationBootstrap, ConversationMessage } from "../../../shared/conversations.ts";
import type { ConversationProjection, TimelineEntry } from "./model.ts";
import { byEnqueueOrder, byOrdinal } from "./order.ts";
import { asRead } from "./replies.ts";
import { inputEntry, inputIsVisible, messageEntry, upsertInputTimeline } from "./timeline.ts";

/** The projection of a conversation as the HQ's one atomic read of it shows it. */
export function projectionFromBootstrap(bootstrap: ConversationBootstrap): ConversationProjection {
  const { messages, pendingInputs, queuePaused, queueRevision, throughSeq } = bootstrap;
  return {
    conversation: bootstrap.conversation,
    messages: new Map(messages.map((message) => [message.id, asRead(message)])),
    nextCursor: bootstrap.nextCursor,
    inputs: new Map(pendingInputs.map((input) => [input.inputId, input])),
    timeline: timelineOf(bootstrap),
    queuePaused,
    queueRevision,
    lastAppliedSeq: throughSeq,
    firstMessageIds: new Map([
      ...messages.filter(beginsRun).map(({ runId, id }) => [runId, id] as const),
      ...pendingInputs.flatMap(runBegunBy),
    ]),
  };
}

/** A run belongs to the message that started it, not to one that steered it. */
export const beginsRun = ({ role, deliveryKind }: ConversationMessage): boolean =>
  role === "user" && deliveryKind !== "steer";

/** The run of a follow-up that was delivered, with its message. */
export const runBegunBy = ({
  kind,
  runId,
  userMessageId,
}: PendingInput): (readonly [runId: string, messageId: string])[] =>
  kind === "follow_up" && runId && userMessageId ? [[runId, userMessageId]] : [];

function timelineOf({ messages, pendingInputs }: ConversationBootstrap): readonly TimelineEntry[] {
  const inOrder = messages.toSorted(byOrdinal);
  const history = inOrder.map(({ id }) => {
    const input = pendingInputs.find(({ userMessageId }) => userMessageId === id);
    return input ? inputEntry(input) : messageEntry(id);
  });
  const since = inOrder[0]?.createdAt ?? "";
  /** An HQ may still name what became a message long ago: that comes with the older ones. */
  const isFurtherBack = ({ userMessageId, createdAt }: PendingInput) =>
    userMessageId !== undefined && createdAt < since;
  return pendingInputs
    .toSorted(byEnqueueOrder)
    .filter((input) => inputIsVisible(input) && !isFurtherBack(input))
    .reduce<readonly TimelineEntry[]>(upsertInputTimeline, history);
}
