import type { AcceptedFrame } from "../../../shared/chat-frames.ts";
import type { SendIntent } from "../chat-store/state.ts";
import type { ConversationProjection } from "./model.ts";
import { optimisticMessage } from "./optimistic.ts";
import { withReplyBegun } from "./replies.ts";
import { upsertUserMessage } from "./timeline.ts";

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
  const { seq, runId, revision } = frame;
  if (seq <= projection.lastAppliedSeq) return { state: projection, needsBootstrap: false };
  if (seq !== projection.lastAppliedSeq + 1) return { state: projection, needsBootstrap: true };

  const { userMessageId, assistantMessageId, segmentTurnId } = frame;
  const reply = { id: assistantMessageId, runId, turnId: segmentTurnId };
  const running: ConversationProjection = {
    ...withReplyBegun(projection, reply),
    conversation: { ...projection.conversation, status: "running", activeTurnId: runId, revision },
    firstMessageIds: new Map(projection.firstMessageIds).set(runId, userMessageId),
    lastAppliedSeq: seq,
  };
  return {
    state: intent ? withUserMessage(running, frame, intent) : running,
    needsBootstrap: intent === undefined,
  };
}

function withUserMessage(
  projection: ConversationProjection,
  { userMessageId: id, assistantMessageId, segmentTurnId: turnId, runId }: AcceptedFrame,
  intent: SendIntent,
): ConversationProjection {
  const sent = optimisticMessage(projection, intent);
  const messages = new Map(projection.messages);
  messages.delete(sent.id);
  messages.set(id, { ...sent, ...messages.get(id), id, turnId, runId });
  const timeline = upsertUserMessage(projection.timeline, id, sent.id, assistantMessageId);
  return { ...projection, messages, timeline };
}
