/*
 * Opens a chat socket for tests and keeps the frames that the shared reader accepts, in order of
 * arrival. Callers wait for a frame by type and condition, and a message that comes in makes the
 * open waits look again. One frame that the reader refuses spoils the client for good: a wait that
 * finds no match is rejected from then on. The order is hello first, then subscribe, then the
 * messages.
 */
import { randomUUID } from "node:crypto";
import type { MobileClientFrame } from "@orvanta/desktop/shared/chat-commands.ts";
import {
  isSequenced,
  type MobileServerFrame,
  type ServerFrame,
  serverFrame,
} from "@orvanta/desktop/shared/chat-frames.ts";
import type { HqConversationSummary } from "@orvanta/desktop/shared/conversations.ts";
import { readAs } from "@orvanta/desktop/shared/reader.ts";

/** A chat socket that reads every frame with the application's own checks. */
export async function connectChat(address: string) {
  const socket = new WebSocket(address);
  const frames: MobileServerFrame[] = [];
  const waiting = new Set<() => void>();
  const closed = new Promise<CloseEvent>((resolve) => socket.addEventListener("close", resolve));
  let broken: unknown;

  socket.addEventListener("message", ({ data }) => {
    const read = readAs("chat frame", JSON.parse(String(data)), serverFrame);
    if (read) frames.push(read);
    else broken = new Error(`the application refuses ${String(data).slice(0, 300)}`);
    for (const check of waiting) check();
  });

  const send = (frame: MobileClientFrame) => socket.send(JSON.stringify(frame));

  /** The first frame that fits, already there or still to come. */
  const frame = <Type extends MobileServerFrame["type"]>(
    type: Type,
    fits: (frame: ServerFrame<Type>) => boolean = () => true,
  ): Promise<ServerFrame<Type>> =>
    new Promise((resolve, reject) => {
      // Starts at the first frame ever received, since a frame may come before anybody asks for
      // it; the same call twice therefore gives the same frame.
      let seen = 0;
      const check = () => {
        const found = frames
          .slice(seen)
          .find(
            (one): one is ServerFrame<Type> => one.type === type && fits(one as ServerFrame<Type>),
          );
        seen = frames.length;
        if (!broken && !found) return;
        waiting.delete(check);
        if (found) resolve(found);
        else reject(broken);
      };
      waiting.add(check);
      check();
    });

  return {
    frames,
    closed,
    send,
    frame,
    /** The conversation's own stream, as far as it came. */
    stream: () => frames.filter(isSequenced),
    // Has to follow connectChat at once, as an open event that has passed isn't seen.
    async hello() {
      await new Promise((resolve) => socket.addEventListener("open", resolve, { once: true }));
      send({ type: "hello", contractVersion: 1, capabilities: [] });
      await frame("hello_ack");
    },
    async subscribe({ id: conversationId, agentId }: HqConversationSummary, sinceSeq = 0) {
      // A new id tells this subscription's acknowledgement from those of earlier ones.
      const id = randomUUID();
      send({ type: "subscribe_conversation", id, agentId, conversationId, sinceSeq });
      return frame("conversation_subscribed", (one) => one.id === id);
    },
    close: () => socket.close(),
  };
}
