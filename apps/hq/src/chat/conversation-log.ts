import { EventEmitter } from "node:events";
import type {
  AcceptedFrame,
  BrowserSessionFrame,
  MobileSequencedFrame,
  SubagentProgressFrame,
} from "@orvanta/desktop/shared/chat-frames.ts";
import type {
  ConversationMessage,
  HqConversationSummary,
} from "@orvanta/desktop/shared/conversations.ts";
import { found } from "../failure.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { Database } from "../store/database.ts";

type WithoutPlace<Frame> = Frame extends unknown ? Omit<Frame, "conversationId" | "seq"> : never;

/** A frame before it has its place in a conversation's stream. */
export type FrameBody = WithoutPlace<MobileSequencedFrame>;

/** Why a run started: told once, to those who watch, and never replayed. */
export type LiveNews = Pick<AcceptedFrame, "origin" | "kind" | "requestId" | "retryOf">;

export type ConversationFrame = MobileSequencedFrame | SubagentProgressFrame | BrowserSessionFrame;

/** One conversation inside a change: all of it is kept, or nothing. */
export interface ConversationDraft {
  readonly summary: HqConversationSummary;
  patch(fields: Partial<HqConversationSummary>): void;
  /** Adds a frame to the stream and gives its number. */
  frame(body: FrameBody, news?: LiveNews): number;
  message(
    fields: Omit<ConversationMessage, "conversationId" | "ordinal" | "createdAt" | "updatedAt">,
    firstSeq: number,
  ): void;
  /** Makes the pages read the conversation again once the change is kept. */
  announce(): void;
}

export type ConversationLog = ReturnType<typeof createConversationLog>;

export function createConversationLog(dependencies: {
  readonly database: Database;
  readonly store: ConversationStore;
  readonly onChanged: (conversationId: string) => void;
}) {
  const { database, store, onChanged } = dependencies;
  const followers = new EventEmitter().setMaxListeners(0);
  const publish = (frame: ConversationFrame) => followers.emit(frame.conversationId, frame);

  return {
    change<T>(conversationId: string, edit: (draft: ConversationDraft) => T): T {
      const frames: MobileSequencedFrame[] = [];
      let announced = false;
      const result = database.transaction(() => {
        let summary = found(store.summary(conversationId), "The conversation");
        const now = new Date().toISOString();
        const updatedAt = store.changeTime();
        const answer = edit({
          get summary() {
            return summary;
          },
          patch(fields) {
            summary = { ...summary, ...fields, revision: summary.revision + 1, updatedAt };
          },
          frame(body, news) {
            const seq = summary.lastSeq + 1;
            summary = { ...summary, lastSeq: seq };
            const frame = { ...body, conversationId, seq } as MobileSequencedFrame;
            // Their words stand in messages by now, and weigh many times as much as frames.
            if (body.type === "accepted") store.removeOldFrames(conversationId);
            store.addFrame(frame);
            frames.push(news ? ({ ...frame, ...news } as MobileSequencedFrame) : frame);
            return seq;
          },
          message(fields, firstSeq) {
            const ordinal = store.nextOrdinal(conversationId);
            const place = { conversationId, ordinal, createdAt: now, updatedAt: now };
            store.putMessage({ ...fields, ...place }, firstSeq);
          },
          announce() {
            announced = true;
          },
        });
        store.update(summary);
        return answer;
      });
      frames.forEach(publish);
      if (announced) onChanged(conversationId);
      return result;
    },

    /** Hands over every frame from now on; the answer ends it. */
    follow(conversationId: string, listener: (frame: ConversationFrame) => void): () => void {
      followers.on(conversationId, listener);
      return () => void followers.off(conversationId, listener);
    },
    /** Frames that nobody keeps. */
    tell: (frame: SubagentProgressFrame | BrowserSessionFrame): void => void publish(frame),
  };
}
