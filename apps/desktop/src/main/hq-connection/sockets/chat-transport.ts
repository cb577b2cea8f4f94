import type { WebSocket } from "ws";
import {
  CHAT_CHANNEL_ID,
  type ClientLocation,
  type PromiseCommandFrame,
  promiseCommand,
} from "../../../shared/chat-commands.ts";
import { ChatTransportError } from "../../../shared/chat-errors.ts";
import {
  isRunId,
  type MobileImage,
  type QuestionCardAnswers,
} from "../../../shared/chat-frames.ts";
import type { EditFollowUpRequest, EnqueueInputRequest } from "../../../shared/conversations.ts";
import { readAs } from "../../../shared/reader.ts";
import { isCount, isUuid } from "../../../shared/records.ts";
import { type ChatEndpoint, defaultSocketFactory } from "./chat-socket.ts";
import {
  type ChatTarget,
  type ConversationListeners,
  type ConversationSocket,
  createConversationSocket,
} from "./conversation-socket.ts";
import type { UndeliveredCommands } from "./stops-and-answers.ts";

export interface OutgoingTurn {
  readonly turnId: string;
  readonly text: string;
  readonly images?: readonly MobileImage[];
  readonly location?: ClientLocation;
  readonly questionAnswers?: QuestionCardAnswers;
  readonly retryOf?: string;
}

type Addressee = Pick<ChatTarget, "id" | "agentId">;

/** By conversation id. */
export type UndeliveredByConversation = ReadonlyMap<string, UndeliveredCommands>;

export interface ChatTransportListeners extends ConversationListeners {
  /** A conversation has lost its stream; only a new `open` tries again. */
  onConnectionError(conversationId: string, error: ChatTransportError): void;
}

export type ConversationChatTransport = ReturnType<typeof createConversationChatTransport>;

/**
 * The chat sockets to one HQ, one for each open conversation. Commands settle with the HQ's
 * acknowledgement, its refusal or the end of the conversation's socket, whenever that is.
 * `carried` is what an earlier transport couldn't deliver.
 */
export function createConversationChatTransport(
  endpoint: ChatEndpoint,
  carried: UndeliveredByConversation,
  listeners: ChatTransportListeners,
) {
  const sockets = new Map<string, ConversationSocket>();
  const undelivered = new Map(carried);
  let closed = false;
  let turnedAway: { readonly error: ChatTransportError; readonly until: number } | undefined;

  /** Whoever asks, and for whatever reason: the HQ has named the next time. */
  function dial(): WebSocket {
    const { error, until = 0 } = turnedAway ?? {};
    const retryAfterMs = until - performance.now();
    if (!error || retryAfterMs <= 0) return defaultSocketFactory(endpoint);
    throw new ChatTransportError(error.kind, error.message, { ...error, retryAfterMs });
  }

  function keep(conversationId: string, commands: UndeliveredCommands): void {
    if (commands.cancels.size + commands.answers.length > 0) {
      undelivered.set(conversationId, commands);
    }
  }

  function newSocket(conversationId: string): ConversationSocket {
    const socket = createConversationSocket({
      dial,
      listeners,
      carried: undelivered.get(conversationId),
      onGivenUp(error, commands) {
        sockets.delete(conversationId);
        keep(conversationId, commands);
        if (error.closeCode !== undefined && error.retryAfterMs) {
          turnedAway = { error, until: performance.now() + error.retryAfterMs };
        }
        listeners.onConnectionError(conversationId, error);
      },
      onSubscriptionRefused: () => sockets.delete(conversationId),
      onMissed: (error) => listeners.onConnectionError(conversationId, error),
    });
    undelivered.delete(conversationId);
    sockets.set(conversationId, socket);
    return socket;
  }

  function command<Frame extends PromiseCommandFrame>(frame: Frame) {
    if (closed) throw new Error("Chat transport closed");
    const socket = sockets.get(frame.conversationId);
    if (!socket) throw new Error("Not connected to this conversation.");
    if (!readAs("chat command", frame, promiseCommand)) throw new Error("Invalid chat command");
    return socket.command(frame);
  }

  // Keys without a value are left out of the written frame.
  return {
    open(conversation: ChatTarget, sinceSeq: number): Promise<void> {
      if (closed) throw new Error("Chat transport closed");
      if (!isUuid(conversation.id) || !isCount(sinceSeq)) {
        throw new Error("Invalid conversation subscription");
      }
      const socket = sockets.get(conversation.id) ?? newSocket(conversation.id);
      return socket.open(conversation, sinceSeq);
    },

    send: ({ id, agentId }: Addressee, turn: OutgoingTurn) =>
      command({
        type: "message",
        id: turn.turnId,
        agentId,
        channelId: CHAT_CHANNEL_ID,
        conversationId: id,
        text: turn.text,
        location: turn.location,
        images: some(turn.images),
        questionAnswers: turn.questionAnswers,
        retryOf: turn.retryOf,
        resumable: true,
      }),

    enqueueInput: ({ id, agentId }: Addressee, request: EnqueueInputRequest) =>
      command({
        type: "enqueue_input",
        id: request.commandId,
        inputId: request.inputId,
        agentId,
        channelId: CHAT_CHANNEL_ID,
        conversationId: id,
        text: request.text,
        images: some(request.images),
        behavior: request.behavior,
        expectedActiveTurnId: request.expectedActiveTurnId,
      }),

    editFollowUp: (conversationId: string, request: EditFollowUpRequest) =>
      command({
        type: "edit_follow_up",
        id: request.commandId,
        conversationId,
        inputId: request.inputId,
        expectedRevision: request.expectedRevision,
        text: request.text,
        images: some(request.images),
      }),

    removeFollowUp: (
      conversationId: string,
      id: string,
      inputId: string,
      expectedRevision: number,
    ) => command({ type: "remove_follow_up", id, conversationId, inputId, expectedRevision }),

    resumeFollowUps: (conversationId: string, id: string, expectedQueueRevision: number) =>
      command({ type: "resume_follow_ups", id, conversationId, expectedQueueRevision }),

    /** A command that still waits for its acknowledgement isn't written again. */
    withdraw: (conversationId: string, commandId: string) =>
      sockets.get(conversationId)?.withdraw(commandId),

    cancel(conversationId: string, runId: string): void {
      if (isRunId(runId)) sockets.get(conversationId)?.cancel(runId);
    },

    cancelStep(conversationId: string, runId: string): void {
      if (isRunId(runId)) sockets.get(conversationId)?.cancelStep(runId);
    },

    answer(conversationId: string, runId: string, questionId: string, answer: string): void {
      const socket = sockets.get(conversationId);
      if (!socket || !isRunId(runId)) {
        throw new Error(`No active conversation "${conversationId}" for run "${runId}"`);
      }
      socket.answer({ type: "answer", id: runId, questionId, answer });
    },

    /** As the conversation's socket tells it; false without one. */
    whenWritten: async (conversationId: string) =>
      sockets.get(conversationId)?.whenWritten() ?? false,
    isSending: (conversationId: string) => sockets.get(conversationId)?.isSending() ?? false,

    closeConversation(conversationId: string): void {
      undelivered.delete(conversationId);
      sockets.get(conversationId)?.end(new Error("Conversation chat closed"));
      sockets.delete(conversationId);
    },

    /** For good; answers what the next transport has to carry on. */
    closeAll(): UndeliveredByConversation {
      closed = true;
      for (const [conversationId, socket] of sockets) {
        keep(conversationId, socket.end(new Error("Chat transport closed")));
      }
      sockets.clear();
      return undelivered;
    },
  };
}

const some = <T>(list: readonly T[] | undefined) => (list?.length ? list : undefined);
