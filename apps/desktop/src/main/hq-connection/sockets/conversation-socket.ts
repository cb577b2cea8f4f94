import { randomUUID } from "node:crypto";
import { WebSocket } from "ws";
import type { AnswerFrame, MobileClientFrame } from "../../../shared/chat-commands.ts";
import {
  ChatTransportError,
  ConversationChatCommandError,
  closeError,
  protocolError,
} from "../../../shared/chat-errors.ts";
import {
  type BrowserSessionFrame,
  type CommandRejectedFrame,
  type ConversationSubscribedFrame,
  isSequenced,
  type MobileSequencedFrame,
  type MobileServerFrame,
  type SubagentProgressFrame,
} from "../../../shared/chat-frames.ts";
import type { HqConversationSummary } from "../../../shared/conversations.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { quietTimeout } from "../../lib/timers.ts";
import { readServerFrame } from "./chat-socket.ts";
import { createPendingCommands } from "./pending-commands.ts";
import { connectionLost, lostAnswer, tooLarge } from "./socket-errors.ts";
import { createStopsAndAnswers, type UndeliveredCommands } from "./stops-and-answers.ts";

const REPLAY_FRAMES = 256;
const MAX_RECONNECT_ATTEMPTS = 3;
const reconnectDelay = (attempt: number) => Math.min(30_000, 1000 * 2 ** attempt);
/** By then the frames that were missed have come, and show whether a run went on. */
const CATCH_UP_MS = 2000;
/** How a WebSocket closes at a message that is too large for the HQ, or for a relay on the way. */
const MESSAGE_TOO_BIG = 1009;

export type ChatTarget = Pick<HqConversationSummary, "id" | "agentId" | "activeTurnId">;

/** All of these run inside the socket's own events. */
export interface ConversationListeners {
  /** Each sequenced frame once and in order, before the command it acknowledges settles. */
  onFrame(frame: MobileSequencedFrame): void;
  onBrowserSession(frame: BrowserSessionFrame): void;
  onSubagentProgress(frame: SubagentProgressFrame): void;
  /** The HQ refused a stop or an answer, or an answer was lost with its socket. */
  onCommandError(conversationId: string, error: ConversationChatCommandError): void;
}

/**
 * One socket after the other. What was read and what waits outlive a socket; everything else about
 * it is new with each, so an event of an earlier one is told by its link and ignored.
 */
interface Link {
  readonly socket: WebSocket;
  /** None before the HQ has answered the hello. */
  subscriptionId?: string;
  subscribed: boolean;
}

export type ConversationSocket = ReturnType<typeof createConversationSocket>;

/** Keeps one conversation's ordered stream over sockets that may drop at any moment. */
export function createConversationSocket(deps: {
  /** Opens a socket, unless the HQ wants none now. */
  dial(): WebSocket;
  listeners: ConversationListeners;
  carried: UndeliveredCommands | undefined;
  onGivenUp(error: ChatTransportError, undelivered: UndeliveredCommands): void;
  onSubscriptionRefused(): void;
  /** The HQ can't go on from here after a reconnect. What waits goes out after the next `open`. */
  onMissed(error: ChatTransportError): void;
}) {
  const { listeners } = deps;
  let target: ChatTarget = { id: "", agentId: "", activeTurnId: null };
  let link: Link | undefined;
  let opening: PromiseWithResolvers<void> | undefined;
  let ended = false;

  let lastSeq = 0;
  let delivered: MobileSequencedFrame[] = [];

  const commands = createPendingCommands((frame) => isSubscribed() && write(frame));
  const stopsAndAnswers = createStopsAndAnswers(deps.carried);
  let written = Promise.withResolvers<boolean>();

  let reconnects = 0;
  /** For the next link. */
  let stopWaiting: (() => void) | undefined;

  const isSubscribed = () => link?.subscribed === true && link.socket.readyState === WebSocket.OPEN;

  function openAnew(next: ChatTarget, sinceSeq: number): Promise<void> {
    opening?.reject(new Error("Conversation subscription superseded"));
    const started = Promise.withResolvers<void>();
    opening = started;
    target = next;
    lastSeq = sinceSeq;
    delivered = [];
    stopsAndAnswers.settleAnswers();
    stopsAndAnswers.forgetRuns((runId) => runId !== next.activeTurnId);
    dropLink();
    connect();
    return started.promise;
  }

  function connect(): void {
    try {
      listen(deps.dial());
    } catch (error) {
      giveUp(error);
    }
  }

  function listen(socket: WebSocket): void {
    const opened: Link = { socket, subscribed: false };
    link = opened;
    socket.addEventListener("message", ({ data }) => {
      if (link !== opened) return;
      try {
        receive(opened, readServerFrame(data));
      } catch (error) {
        giveUp(error);
      }
    });
    socket.addEventListener("close", ({ code, reason }) => {
      if (link !== opened) return;
      dropLink();
      // Written again, a command that is too large would end every further socket too.
      if (code === MESSAGE_TOO_BIG) commands.rejectAll(tooLarge);
      const error = closeError(code, reason);
      if (error) giveUp(error);
      else scheduleReconnect(code);
    });
  }

  function receive(current: Link, frame: MobileServerFrame): void {
    switch (frame.type) {
      case "hello_ack":
        subscribe(current);
        break;
      case "conversation_subscribed":
        receiveSubscribed(current, frame);
        break;
      case "command_rejected":
        receiveRejected(current, frame);
        break;
      default:
        if (!current.subscriptionId) throw protocolError();
        if (isSequenced(frame)) applySequenced(frame);
        else passOn(frame);
    }
  }

  /** Live views and voice are never started on this socket, so their frames end here. */
  function passOn(frame: MobileServerFrame): void {
    if (frame.type === "browser_session") {
      if (frame.conversationId === target.id) listeners.onBrowserSession(frame);
    } else if (frame.type === "subagent_progress") {
      if (frame.conversationId === target.id) listeners.onSubagentProgress(frame);
    }
  }

  function subscribe(current: Link): void {
    if (current.subscriptionId) throw protocolError();
    current.subscriptionId = randomUUID();
    write({
      type: "subscribe_conversation",
      id: current.subscriptionId,
      agentId: target.agentId,
      conversationId: target.id,
      sinceSeq: lastSeq,
    });
  }

  function receiveSubscribed(current: Link, frame: ConversationSubscribedFrame): void {
    if (current.subscribed || frame.id !== current.subscriptionId) return;
    if (frame.conversationId !== target.id || frame.throughSeq !== lastSeq) throw protocolError();
    current.subscribed = true;
    reconnects = 0;
    opening?.resolve();
    opening = undefined;
    tellLostAnswers(current);
    flushAfterSubscription();
  }

  /** Tells of answers that were lost with an earlier socket: their run still waits at its question. */
  function tellLostAnswers(current: Link): void {
    for (const answer of stopsAndAnswers.unconfirmed()) {
      quietTimeout(() => {
        if (link !== current || !stopsAndAnswers.giveUp(answer)) return;
        listeners.onCommandError(target.id, lostAnswer(answer));
      }, CATCH_UP_MS);
    }
  }

  function receiveRejected(current: Link, frame: CommandRejectedFrame): void {
    const error = new ConversationChatCommandError(frame);
    if (!current.subscribed && frame.id === current.subscriptionId) {
      if (frame.conversationId !== target.id) throw protocolError();
      if (opening) {
        end(error);
        deps.onSubscriptionRefused();
      } else {
        dropLink();
        deps.onMissed(connectionLost({ retryAfterMs: 0 }));
      }
      return;
    }

    const commandType = commands.typeOf(frame.id);
    const isTouchedRun = stopsAndAnswers.concern(frame.id);
    if (frame.conversationId === undefined) {
      if (isTouchedRun) listeners.onCommandError(target.id, error);
      else if (commandType && commandType !== "message") throw protocolError();
    } else if (frame.conversationId !== target.id) {
      if (commandType || isTouchedRun) throw protocolError();
    } else if (commandType) {
      commands.reject(frame.id, error);
    } else if (isTouchedRun) {
      listeners.onCommandError(target.id, error);
    }
  }

  function applySequenced(frame: MobileSequencedFrame): void {
    if (frame.conversationId !== target.id) throw protocolError();
    if (frame.seq > lastSeq + 1) {
      restart();
      return;
    }
    const isNew = frame.seq > lastSeq;
    if (isNew) {
      lastSeq = frame.seq;
      if (frame.type === "event") stopsAndAnswers.settleAnswers();
      delivered.push(frame);
      if (delivered.length > REPLAY_FRAMES) delivered.shift();
      listeners.onFrame(frame);
    }
    commands.acknowledge(frame);
    if (isNew && (frame.type === "done" || frame.type === "error")) {
      stopsAndAnswers.forgetRuns((runId) => runId === frame.runId);
    }
  }

  /** Whether the frame went out; a socket that can't write is replaced. */
  function write(frame: MobileClientFrame): boolean {
    if (link?.socket.readyState !== WebSocket.OPEN) return false;
    try {
      link.socket.send(JSON.stringify(frame));
      return true;
    } catch {
      restart();
      return false;
    }
  }

  /** The first failed write leaves the rest to the next subscription. */
  function flushAfterSubscription(): void {
    if (!stopsAndAnswers.writeAll(write)) return;
    written.resolve(true);
    written = Promise.withResolvers();
    commands.writeAll();
  }

  function restart(): void {
    dropLink();
    scheduleReconnect();
  }

  function scheduleReconnect(closeCode?: number): void {
    if (reconnects === MAX_RECONNECT_ATTEMPTS) {
      giveUp(connectionLost({ closeCode }));
      return;
    }
    stopWaiting = quietTimeout(connect, reconnectDelay(reconnects));
    reconnects += 1;
  }

  /** Also one that was only planned. */
  function dropLink(): void {
    stopWaiting?.();
    const dropped = link;
    link = undefined;
    dropped?.socket.close();
  }

  function giveUp(failure: unknown): void {
    if (ended) return;
    const error =
      failure instanceof ChatTransportError ? failure : protocolError(errorMessage(failure));
    deps.onGivenUp(error, end(error));
  }

  function end(error: Error): UndeliveredCommands {
    ended = true;
    written.resolve(false);
    opening?.reject(error);
    opening = undefined;
    commands.rejectAll(() => error);
    dropLink();
    return stopsAndAnswers.undelivered();
  }

  return {
    /** Resolves once subscribed. Frames that are still at hand come again before it returns. */
    open(next: ChatTarget, sinceSeq: number): Promise<void> {
      if (!isSubscribed() || lastSeq - sinceSeq > delivered.length) return openAnew(next, sinceSeq);
      target = next;
      for (const frame of delivered.filter(({ seq }) => seq > sinceSeq)) listeners.onFrame(frame);
      return Promise.resolve();
    },

    command: commands.send,
    /** The command isn't written any more. */
    withdraw: (commandId: string) => commands.reject(commandId, connectionLost()),

    /** Written now, and again after every reconnect until the run ends. */
    cancel(runId: string): void {
      stopsAndAnswers.cancel(runId);
      if (isSubscribed()) write({ type: "cancel", id: runId });
    },

    /** Written now or never. */
    cancelStep(runId: string): void {
      if (isSubscribed()) write({ type: "cancel_step", id: runId });
    },

    /** Written once, as soon as that is possible. */
    answer(frame: AnswerFrame): void {
      stopsAndAnswers.answer(frame);
      if (isSubscribed()) stopsAndAnswers.writeAnswers(write);
    },

    /** Whether stops and answers went out, once that is certain: they wait for a lost link to return. */
    whenWritten: async () => isSubscribed() || written.promise,
    /** Whether something large, such as pictures, is still going out. */
    isSending: () => link !== undefined && link.socket.bufferedAmount > 0,

    /** For good: whatever waits fails with this error. */
    end,
  };
}
