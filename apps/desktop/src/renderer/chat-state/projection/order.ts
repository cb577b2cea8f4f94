import type { PendingInput } from "../../../shared/chat-frames.ts";
import { compareText } from "../../../shared/compare.ts";
import type { ConversationMessage } from "../../../shared/conversations.ts";

export const byOrdinal = (a: ConversationMessage, b: ConversationMessage): number =>
  a.ordinal - b.ordinal || compareText(a.id, b.id);

export const byEnqueueOrder = (a: PendingInput, b: PendingInput): number =>
  a.enqueueOrder - b.enqueueOrder || compareText(a.inputId, b.inputId);

const isQueuedFollowUp = ({ kind, state }: PendingInput): boolean =>
  kind === "follow_up" && (state === "queued" || state === "delivering");

/** The follow-ups that wait, in the order of their delivery. */
export const queuedFollowUps = (inputs: Iterable<PendingInput>): PendingInput[] =>
  [...inputs].filter(isQueuedFollowUp).toSorted(byEnqueueOrder);
