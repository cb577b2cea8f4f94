/*
 * Copies the projection with `seq` written to both lastAppliedSeq and conversation.lastSeq, so the
 * two agree.
 */
import type { ConversationProjection } from "./model.ts";

export const withSequence = (
  projection: ConversationProjection,
  seq: number,
): ConversationProjection => ({
  ...projection,
  lastAppliedSeq: seq,
  conversation: { ...projection.conversation, lastSeq: seq },
});
