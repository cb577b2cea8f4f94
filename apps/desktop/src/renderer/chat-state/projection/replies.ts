import type {
  AssistantContent,
  ConversationMessage,
  MessageStatus,
} from "../../../shared/conversations.ts";
import { type ConversationProjection, UNPLACED_ORDINAL } from "./model.ts";
import { withReply } from "./timeline.ts";

export type Reply = ConversationMessage & {
  readonly content: AssistantContent;
  readonly status: Exclude<MessageStatus, "accepted">;
};

/** The HQ's notices have the role of replies too, and may share the turn of one. */
export const isReply = (message: ConversationMessage): message is Reply =>
  message.role === "assistant" && message.content.type === "assistant";

/** A reply that the HQ has only just accepted runs as well. */
export const asRead = (message: ConversationMessage): ConversationMessage =>
  message.status === "accepted" && isReply(message) ? { ...message, status: "streaming" } : message;

/** The last reply that the transcript shows, or the last one that is meant. */
export function newestReply(
  { timeline, messages }: ConversationProjection,
  isMeant: (reply: Reply) => boolean = () => true,
): Reply | undefined {
  for (let place = timeline.length - 1; place >= 0; place -= 1) {
    const entry = timeline[place];
    const message = entry?.kind === "message" ? messages.get(entry.messageId) : undefined;
    if (message && isReply(message) && isMeant(message)) return message;
  }
  return undefined;
}

export const newReply = (
  { conversation }: ConversationProjection,
  ids: Pick<Reply, "id" | "runId" | "turnId">,
): Reply => ({
  ...ids,
  conversationId: conversation.id,
  segmentIndex: 0,
  ordinal: UNPLACED_ORDINAL,
  role: "assistant",
  status: "streaming",
  content: { type: "assistant", events: [] },
  createdAt: "",
  updatedAt: "",
});

/** A reply begins, or is announced again; it stands under the message that it answers. */
export function withReplyBegun(
  projection: ConversationProjection,
  ids: Pick<Reply, "id" | "runId" | "turnId">,
  userMessageId?: string,
): ConversationProjection {
  if (projection.messages.has(ids.id)) return projection;
  const timeline = withReply(projection.timeline, ids.id, userMessageId);
  return withMessage({ ...projection, timeline }, newReply(projection, ids));
}

export const withMessage = (
  projection: ConversationProjection,
  message: ConversationMessage,
): ConversationProjection => ({
  ...projection,
  messages: new Map(projection.messages).set(message.id, message),
});

/** Nothing more is added to what a run has said so far. */
export const withPartsEnded = (
  projection: ConversationProjection,
  ofRun: string,
): ConversationProjection =>
  [...projection.messages.values()]
    .filter(isReply)
    .filter(({ runId, status }) => runId === ofRun && status === "streaming")
    .reduce((state, reply) => withMessage(state, { ...reply, status: "completed" }), projection);
