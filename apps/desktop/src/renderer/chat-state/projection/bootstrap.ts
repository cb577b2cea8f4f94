import type { ConversationBootstrap } from "../../../shared/conversations.ts";
import { draftBridges, isReply, registerInput, registerMessageIdentity } from "./identity.ts";
import type { ConversationProjection, TimelineEntry } from "./model.ts";
import { byEnqueueOrder, byOrdinal, queueOrderOf } from "./order.ts";
import { assistantSegmentFromMessage } from "./segments.ts";
import {
  assistantTimelineEntry,
  inputIsVisible,
  inputTimelineEntry,
  messageEntry,
  upsertInputTimeline,
} from "./timeline.ts";

/** The projection of a conversation as the HQ's one atomic read of it shows it. */
export function projectionFromBootstrap(bootstrap: ConversationBootstrap): ConversationProjection {
  const { messages, pendingInputs, queuePaused, queueRevision, throughSeq } = bootstrap;
  const identityBridges = draftBridges();
  for (const message of messages) registerMessageIdentity(identityBridges, message);
  for (const input of pendingInputs) registerInput(identityBridges, input);

  return {
    conversation: bootstrap.conversation,
    messages: new Map(messages.map((message) => [message.id, message])),
    nextCursor: bootstrap.nextCursor,
    inputs: new Map(pendingInputs.map((input) => [input.inputId, input])),
    queueOrder: queueOrderOf(pendingInputs),
    timeline: timelineOf(bootstrap),
    liveSegments: new Map(
      messages.filter(isReply).map((message) => [message.id, assistantSegmentFromMessage(message)]),
    ),
    queuePaused,
    queueRevision,
    lastAppliedSeq: throughSeq,
    identityBridges,
  };
}

function timelineOf({ messages, pendingInputs }: ConversationBootstrap): readonly TimelineEntry[] {
  const history = messages.toSorted(byOrdinal).map((message) => {
    const { id, runId, turnId } = message;
    if (isReply(message)) return assistantTimelineEntry(id, runId, turnId);
    const input = pendingInputs.find(({ userMessageId }) => userMessageId === id);
    return input ? inputTimelineEntry(input) : messageEntry(id);
  });
  return pendingInputs
    .toSorted(byEnqueueOrder)
    .filter(inputIsVisible)
    .reduce<readonly TimelineEntry[]>(upsertInputTimeline, history);
}
