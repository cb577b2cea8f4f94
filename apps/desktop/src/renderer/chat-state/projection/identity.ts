import type { AcceptedFrame, PendingInput } from "../../../shared/chat-frames.ts";
import type { AssistantContent, ConversationMessage } from "../../../shared/conversations.ts";
import type { IdentityBridges } from "./model.ts";

/** A copy to add to; it becomes part of a projection once all is registered. */
export type BridgeDraft = { readonly [Name in keyof IdentityBridges]: Map<string, string> };

export const draftBridges = (from?: IdentityBridges): BridgeDraft => ({
  userMessageIdByRunId: new Map(from?.userMessageIdByRunId),
  userMessageIdByInputId: new Map(from?.userMessageIdByInputId),
  assistantMessageIdBySegmentTurnId: new Map(from?.assistantMessageIdBySegmentTurnId),
  assistantMessageIdByInputId: new Map(from?.assistantMessageIdByInputId),
});

export function registerMessageIdentity(bridges: BridgeDraft, message: ConversationMessage): void {
  if (message.role === "user") {
    // A run belongs to the message that started it, not to one that steered it.
    if (message.deliveryKind !== "steer") {
      bridges.userMessageIdByRunId.set(message.runId, message.id);
    }
  } else if (isReply(message)) {
    bridges.assistantMessageIdBySegmentTurnId.set(message.turnId, message.id);
  }
}

export type ReplyMessage = ConversationMessage & { readonly content: AssistantContent };

/** The HQ's notices have the role of replies too, and may share the turn of one. */
export const isReply = (message: ConversationMessage): message is ReplyMessage =>
  message.role === "assistant" && message.content.type === "assistant";

type RunIds = Pick<
  AcceptedFrame,
  "runId" | "segmentTurnId" | "userMessageId" | "assistantMessageId"
>;

export function registerRun(bridges: BridgeDraft, run: Partial<RunIds>): void {
  const { runId, segmentTurnId, userMessageId, assistantMessageId } = run;
  if (runId && userMessageId) bridges.userMessageIdByRunId.set(runId, userMessageId);
  if (segmentTurnId && assistantMessageId) {
    bridges.assistantMessageIdBySegmentTurnId.set(segmentTurnId, assistantMessageId);
  }
}

export function registerInput(bridges: BridgeDraft, input: PendingInput): void {
  const { userMessageId, ...others } = input;
  const { kind, inputId, assistantMessageId } = input;
  // A steer doesn't start the run that it reaches.
  registerRun(bridges, kind === "steer" ? others : input);
  if (userMessageId) bridges.userMessageIdByInputId.set(inputId, userMessageId);
  if (assistantMessageId) bridges.assistantMessageIdByInputId.set(inputId, assistantMessageId);
}
