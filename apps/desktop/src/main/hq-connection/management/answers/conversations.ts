import {
  INPUT_KINDS,
  type MobileAgentEvent,
  type MobileImage,
  type PendingInput,
  type QuestionAnswer,
  type QuestionCardAnswers,
} from "../../../../shared/chat-frames.ts";
import type {
  AssistantContent,
  ConversationBootstrap,
  ConversationMessage,
  GoalSummary,
  HqConversationSummary,
  MessageContent,
  MessagePage,
  NoticeContent,
  OriginDetail,
  SubagentActionResult,
  SubagentEntry,
  UserContent,
} from "../../../../shared/conversations.ts";
import {
  anyRecord,
  byKind,
  flag,
  ifGiven,
  list,
  number,
  optional,
  orElse,
  orNull,
  reads,
  record,
  restOf,
  text,
} from "../../../lib/reader.ts";

export interface ConversationPage {
  readonly items: readonly HqConversationSummary[];
  readonly nextCursor: string | null;
}

const nextCursor = orElse(orNull(text), null);
const goalSummary = record<GoalSummary>({
  id: text,
  status: text,
  activity: optional(text),
  objective: text,
  checksVerified: orElse(number, 0),
  checksTotal: orElse(number, 0),
  iteration: orElse(number, 0),
  updatedAt: orElse(text, ""),
});

/** Rows, tabs and questions all go by it: without one they would be blank. */
const title = orElse(
  reads((value): value is string => typeof value === "string" && value.trim() !== ""),
  "Untitled",
);

/** `lastSeq` is asked for too: without it a chat would pass for a new one and be used as such. */
export const conversation = record<HqConversationSummary>({
  id: text,
  agentId: text,
  agentName: orElse(text, ""),
  title,
  revision: number,
  status: text,
  activeTurnId: orElse(orNull(text), null),
  lastSeq: number,
  lastMessagePreview: orElse(orNull(text), null),
  createdAt: orElse(text, ""),
  updatedAt: orElse(text, ""),
  kind: ifGiven(text),
  parentConversationId: optional(text),
  parentTurnId: optional(text),
  subagent: optional(anyRecord),
  backgroundAgents: optional(number),
  effort: optional(orNull(text)),
  goal: optional(orNull(goalSummary)),
  archivedAt: optional(orNull(text)),
  deletedAt: optional(orNull(text)),
  pendingCount: orElse(number, 0),
  pendingScheduling: orElse(text, "running"),
  queueRevision: orElse(number, 0),
});

export const conversationPage = record<ConversationPage>({
  items: list(conversation, "id"),
  nextCursor,
});

/** Without a title the conversation keeps its placeholder. */
export const conversationTitle = record<{ readonly title: string }>({ title: orElse(text, "") });

const images = optional(list(record<MobileImage>({ mediaType: text, data: text })));

const questionAnswers = record<QuestionCardAnswers>({
  toolCallId: text,
  answers: list(
    record<QuestionAnswer>({ question: text, selected: list(text), other: optional(text) }),
  ),
});

const content = byKind<MessageContent>("type", {
  user: record<UserContent>({
    type: text,
    text: orElse(text, ""),
    images,
    questionAnswers: optional(questionAnswers),
  }),
  assistant: record<AssistantContent>({
    type: text,
    events: orElse(list(record<MobileAgentEvent>({ type: text })), []),
  }),
  notice: record<NoticeContent>({
    type: text,
    kind: orElse(text, ""),
    text: orElse(text, ""),
    conversationId: optional(text),
  }),
});

/** For words that make up a message's badge: one that the page doesn't know is left out of it. */
const oneOf = (...words: readonly string[]) =>
  reads((value): value is string => typeof value === "string" && words.includes(value));
const routedBy = optional(oneOf("auto"));

const message = record<ConversationMessage>({
  id: text,
  conversationId: orElse(text, ""),
  turnId: orElse(text, ""),
  runId: orElse(text, ""),
  segmentIndex: orElse(number, 0),
  ordinal: orElse(number, 0),
  role: text,
  status: orElse(text, "completed"),
  deliveryKind: optional(oneOf("normal", ...INPUT_KINDS)),
  deliveryStatus: optional(text),
  routedBy,
  origin: optional(text),
  originDetail: orElse(record<OriginDetail>({ kind: text }), undefined),
  content,
  createdAt: orElse(text, ""),
  updatedAt: orElse(text, ""),
});

/** Odd messages never make a conversation unreadable. */
const messages = restOf(message);

const pendingInput = record<PendingInput>({
  inputId: text,
  kind: orElse(oneOf(...INPUT_KINDS), "steer"),
  text,
  state: text,
  revision: number,
  enqueueOrder: orElse(number, 0),
  createdAt: orElse(text, ""),
  updatedAt: orElse(text, ""),
  targetTurnId: optional(text),
  images,
  runId: optional(text),
  segmentTurnId: optional(text),
  userMessageId: optional(text),
  assistantMessageId: optional(text),
  failureCode: optional(text),
  failureMessage: optional(text),
  deliveredAt: optional(text),
  routedBy,
});

/** `throughSeq` says where the frames go on: a wrong one would lose or double text. */
export const bootstrap = record<ConversationBootstrap<HqConversationSummary>>({
  conversation,
  messages,
  pendingInputs: restOf(pendingInput),
  nextCursor,
  throughSeq: number,
  queuePaused: orElse(flag, false),
  queueRevision: orElse(number, 0),
});

export const messagePage = record<MessagePage>({
  items: messages,
  nextCursor,
  throughSeq: optional(number),
});

export const subagents = record<{ readonly subagents: SubagentEntry[] }>({
  subagents: list(
    record<SubagentEntry>({
      id: text,
      status: text,
      type: orElse(text, ""),
      name: orElse(text, ""),
      description: orElse(text, ""),
      toolCallCount: orElse(number, 0),
      startedAt: orElse(text, ""),
      endedAt: optional(text),
      usage: orElse(
        record<NonNullable<SubagentEntry["usage"]>>({ inputTokens: number, outputTokens: number }),
        undefined,
      ),
      report: optional(text),
      oneShot: optional(flag),
    }),
    "id",
  ),
});

/** A sub-agent or worker did what was asked. */
export const subagentAction = record<Extract<SubagentActionResult, { readonly ok: true }>>({
  ok: orElse(flag, true),
});
