import type {
  HelloFrame,
  MobileClientFrame,
  SubscribeConversationFrame,
} from "@orvanta/desktop/shared/chat-commands.ts";
import type {
  CommandRejectedFrame,
  MobileServerFrame,
} from "@orvanta/desktop/shared/chat-frames.ts";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import type { WebSocket } from "ws";
import type { Runner } from "../agent/runner.ts";
import type { BrowserSessions } from "../browser/browser-sessions.ts";
import { createLiveView } from "../browser/live-view.ts";
import { asFailure, conflict, Failure, found } from "../failure.ts";
import { readJson } from "../http/requests.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import { asPromised, isPlain } from "../trials/plain.ts";
import type { RequestLog } from "../trials/request-log.ts";
import type { Trials } from "../trials/trial-file.ts";
import type { Commands } from "./commands.ts";
import type { ConversationFrame, ConversationLog } from "./conversation-log.ts";

const PROTOCOL_ERROR = 1002;

export interface ChatSocketDependencies {
  readonly store: ConversationStore;
  readonly log: ConversationLog;
  readonly commands: Commands;
  readonly runner: Runner;
  readonly browsers: BrowserSessions;
  readonly trials: Trials;
  readonly requests: RequestLog;
}

type Frame = Exclude<MobileClientFrame, HelloFrame>;

export type ChatSocket = ReturnType<typeof serveChatSocket>;

/** One client: its greeting, the conversation it follows, its commands and its live view. */
export function serveChatSocket(client: WebSocket, dependencies: ChatSocketDependencies) {
  const { store, log, commands, runner, browsers, trials, requests } = dependencies;
  let greeted = false;
  let followed: { readonly conversationId: string; readonly end: () => void } | null = null;

  const send = (frame: MobileServerFrame) =>
    client.send(JSON.stringify(isPlain(trials) ? asPromised(frame) : frame));
  const liveView = createLiveView(browsers, send);

  const sendLive = (frame: ConversationFrame) => {
    if (!("seq" in frame)) return send(frame);
    if (!trials.takeSkip(frame.seq)) send(frame);
    const close = trials.takeClose(frame.seq);
    if (close) client.close(close.code, close.reason);
  };

  const subscribe = ({ id, conversationId, sinceSeq }: SubscribeConversationFrame) => {
    const summary = found(store.summary(conversationId), "The conversation");
    const oldest = store.firstFrameSeq(conversationId) ?? summary.lastSeq + 1;
    if (sinceSeq > summary.lastSeq || sinceSeq < oldest - 1) {
      const sentence = "These updates are gone. Read the conversation again.";
      throw new Failure("unavailable", sentence, { retryable: true });
    }
    followed?.end();
    // The client checks this number: it is its own, not the newest.
    send({ type: "conversation_subscribed", id, conversationId, throughSeq: sinceSeq });
    for (const frame of store.framesAfter(conversationId, sinceSeq)) send(frame);
    const browser = browsers.frameOf(conversationId);
    if (browser) send(browser);
    followed = { conversationId, end: log.follow(conversationId, sendLive) };
  };

  const receive = (frame: Frame) => {
    switch (frame.type) {
      case "subscribe_conversation":
        return subscribe(frame);
      case "message":
      case "enqueue_input":
      case "edit_follow_up":
      case "remove_follow_up":
      case "resume_follow_ups": {
        const repeated = commands.run(frame);
        if (repeated && isPlain(trials)) throw conflict("This command has come before.");
        if (repeated) send(repeated);
        return;
      }
      case "cancel":
        return runner.stop(frame.id);
      case "cancel_step":
        return runner.stopStep(frame.id);
      case "answer":
        return runner.answer(frame.id, frame.questionId, frame.answer);
      case "browser_view_start":
        return liveView.start(frame);
      case "browser_view_ack":
      case "browser_view_input":
      case "browser_view_stop":
        return liveView.receive(frame);
    }
  };

  const greet = ({ contractVersion }: HelloFrame) => {
    if (contractVersion !== 1) return client.close(PROTOCOL_ERROR, "unsupported_contract");
    greeted = true;
    send({ type: "hello_ack", contractVersion: 1 });
  };

  client.on("close", () => {
    followed?.end();
    liveView.close();
  });
  client.on("message", async (data) => {
    const frame = readFrame(String(data));
    if (!frame) return client.close(PROTOCOL_ERROR, "invalid_frame");
    requests.frame(frame);
    const fault = trials.takeCommand(frame.type);
    if (fault) await trials.wait(fault);
    if (fault?.close) return client.close(fault.close.code, fault.close.reason);
    if (fault?.ignore) return;
    if (fault?.fallSilent) return client.pause();
    if (frame.type === "hello" && !greeted) return greet(frame);
    if (frame.type === "hello" || !greeted) return client.close(PROTOCOL_ERROR, "invalid_frame");
    try {
      if (fault?.refuse) throw new Failure(fault.refuse.code, fault.refuse.error, fault.refuse);
      receive(frame);
    } catch (error) {
      send(rejection(frame, error));
    }
  });

  return {
    /** The conversation that it follows. */
    conversationId: () => followed?.conversationId ?? null,
    close: (code: number, reason: string) => client.close(code, reason),
  };
}

function readFrame(text: string): MobileClientFrame | undefined {
  const frame = readJson(text);
  const isFrame = isRecord(frame) && typeof frame.type === "string";
  return isFrame ? (frame as unknown as MobileClientFrame) : undefined;
}

function rejection(frame: Frame, error: unknown): CommandRejectedFrame {
  if (!(error instanceof Failure)) console.error("[chat]", error);
  const { record } = asFailure(error);
  const { id } = frame;
  const place = "conversationId" in frame ? { conversationId: frame.conversationId } : {};
  return { type: "command_rejected", id, ...record, ...place };
}
