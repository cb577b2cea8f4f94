import type { AcceptedFrame } from "../../../shared/chat-frames.ts";
import type { ConversationMessage } from "../../../shared/conversations.ts";
import type { SendIntent } from "../chat-store/state.ts";
import { withEntry } from "./hot-map.ts";
import { draftBridges, registerRun } from "./identity.ts";
import { type ConversationProjection, optimisticMessageId, UNPLACED_ORDINAL } from "./model.ts";
import { userContent } from "./optimistic.ts";
import { createLiveSegment } from "./segments.ts";
import { assistantTimelineEntry, upsertAssistantTimeline, upsertUserMessage } from "./timeline.ts";

export interface Reconciled {
  readonly state: ConversationProjection;
  /** The HQ knows something that the frame didn't tell: read the conversation again. */
  readonly needsBootstrap: boolean;
}

/** A run begins; with this window's own record of the send, its message takes its final place. */
export function reconcileAccepted(
  projection: ConversationProjection,
  frame: AcceptedFrame,
  intent?: SendIntent,
): Reconciled {
  const { seq, runId, segmentTurnId, assistantMessageId, revision } = frame;
  if (seq <= projection.lastAppliedSeq) return { state: projection, needsBootstrap: false };
  if (seq !== projection.lastAppliedSeq + 1) return { state: projection, needsBootstrap: true };

  const identityBridges = draftBridges(projection.identityBridges);
  registerRun(identityBridges, frame);
  const segment =
    projection.liveSegments.get(assistantMessageId) ??
    createLiveSegment(assistantMessageId, runId, segmentTurnId);
  const running: ConversationProjection = {
    ...projection,
    conversation: { ...projection.conversation, status: "running", activeTurnId: runId, revision },
    liveSegments: withEntry(projection.liveSegments, assistantMessageId, segment),
    timeline: upsertAssistantTimeline(
      projection.timeline,
      assistantTimelineEntry(assistantMessageId, runId, segmentTurnId),
    ),
    identityBridges,
    lastAppliedSeq: seq,
  };
  const own = intent?.turnId === runId ? intent : undefined;
  return {
    state: own ? withUserMessage(running, frame, own) : running,
    needsBootstrap: intent === undefined,
  };
}

function withUserMessage(
  projection: ConversationProjection,
  frame: AcceptedFrame,
  intent: SendIntent,
): ConversationProjection {
  const { userMessageId, assistantMessageId } = frame;
  const optimisticId = optimisticMessageId(intent.turnId);
  const messages = new Map(projection.messages);
  const message = userMessage(
    frame,
    intent,
    messages.get(optimisticId),
    messages.get(userMessageId),
  );
  messages.delete(optimisticId);
  messages.set(userMessageId, message);
  return {
    ...projection,
    messages,
    timeline: upsertUserMessage(
      projection.timeline,
      userMessageId,
      optimisticId,
      assistantMessageId,
    ),
  };
}

function userMessage(
  frame: AcceptedFrame,
  { text, images, questionAnswers, submittedAt }: SendIntent,
  optimistic: ConversationMessage | undefined,
  stored: ConversationMessage | undefined,
): ConversationMessage {
  return {
    ...optimistic,
    ...stored,
    id: frame.userMessageId,
    conversationId: frame.conversationId,
    turnId: frame.segmentTurnId,
    runId: frame.runId,
    segmentIndex: 0,
    ordinal: stored?.ordinal ?? UNPLACED_ORDINAL,
    role: "user",
    deliveryKind: "normal",
    status: stored?.status ?? optimistic?.status ?? "accepted",
    content: userContent(text, images, questionAnswers),
    createdAt: optimistic?.createdAt ?? stored?.createdAt ?? submittedAt,
    updatedAt: stored?.updatedAt ?? optimistic?.updatedAt ?? submittedAt,
  };
}
