import type {
  InputDeliveredFrame,
  InputTransitionFrame,
  PendingInput,
} from "../../../shared/chat-frames.ts";
import { runBegunBy } from "./bootstrap.ts";
import type { ConversationProjection, TimelineEntry } from "./model.ts";
import { withPartsEnded, withReplyBegun } from "./replies.ts";
import { inputIsVisible, upsertInputTimeline, withoutInput } from "./timeline.ts";

/** A steer or follow-up was queued, changed, removed, delivered or failed. */
export function applyItemFrame(
  projection: ConversationProjection,
  frame: InputTransitionFrame | InputDeliveredFrame,
): ConversationProjection {
  if (frame.type === "input_delivered") return deliver(projection, frame);
  return withInput(
    projection,
    frame.input,
    frame.queueRevision,
    placed(projection.timeline, frame.input),
  );
}

function placed(timeline: readonly TimelineEntry[], input: PendingInput): readonly TimelineEntry[] {
  if (inputIsVisible(input)) return upsertInputTimeline(timeline, input);
  return input.state === "removed" ? withoutInput(timeline, input.inputId) : timeline;
}

function deliver(
  projection: ConversationProjection,
  frame: InputDeliveredFrame,
): ConversationProjection {
  const { input, queueRevision, runId, segmentTurnId, userMessageId, assistantMessageId } = frame;
  const delivered = { ...input, runId, segmentTurnId, userMessageId, assistantMessageId };
  // What is answered together with an earlier input goes above their reply too. Any other one ends the
  // parts of the reply before it.
  const [answered, before] = projection.messages.has(assistantMessageId)
    ? [projection, withoutInput(projection.timeline, input.inputId)]
    : [withPartsEnded(projection, runId), projection.timeline];
  const timeline = upsertInputTimeline(before, delivered);
  const taken = withInput(answered, delivered, queueRevision, timeline);
  const firstMessageIds = new Map([...projection.firstMessageIds, ...runBegunBy(delivered)]);
  const reply = { id: assistantMessageId, runId, turnId: segmentTurnId };
  return withReplyBegun({ ...taken, firstMessageIds }, reply, userMessageId);
}

function withInput(
  projection: ConversationProjection,
  input: PendingInput,
  queueRevision: number,
  timeline: readonly TimelineEntry[],
): ConversationProjection {
  const inputs = new Map(projection.inputs).set(input.inputId, input);
  return { ...projection, inputs, queueRevision, timeline };
}
