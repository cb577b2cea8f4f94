import type { ConversationRef, ConversationSummary } from "../../../shared/conversations.ts";
import type { ConversationController } from "../conversations/conversation-controller.ts";
import {
  type ChatLines,
  requireWritableGatewayConversation,
  type TransportSnapshot,
} from "./chat-lines.ts";
import { NotSubscribedError } from "./chat-service-errors.ts";

export interface Ready extends TransportSnapshot {
  readonly conversation: ConversationSummary;
}

/** Finds the line on which a command can go out, while subscriptions run and the HQ is reached anew. */
export function createLineFinder(lines: ChatLines, conversations: ConversationController) {
  const { start, assertCurrent, watchOf } = lines;

  /** The line once no subscription is under way on it. */
  async function settledLine(ref: ConversationRef): Promise<TransportSnapshot> {
    const started = start(ref);
    const { line, watch } = started;
    while (line.subscribing.has(ref.id)) {
      const { attempt } = watch;
      await line.subscribing.get(ref.id)?.catch((error) => {
        assertCurrent(ref, started);
        if (watch.attempt === attempt) throw error;
      });
      assertCurrent(ref, started);
    }
    return started;
  }

  /** The conversation as it is with no subscription running or starting meanwhile. */
  async function stableConversation(ref: ConversationRef): Promise<Ready> {
    for (;;) {
      const started = await settledLine(ref);
      const { attempt } = started.watch;
      const conversation = await requireWritableGatewayConversation(conversations, ref);
      assertCurrent(ref, started);
      if (started.watch.attempt === attempt) return { ...started, conversation };
    }
  }

  /**
   * After the HQ was reached anew, a page that held the conversation subscribes to it again. Where it
   * has left since, its command does so.
   */
  async function onceHeldAgain(ref: ConversationRef): Promise<void> {
    const started = start(ref);
    const { awaited, subscribing, sockets } = started.line;
    const page = awaited.get(ref.id);
    await page?.subscribed;
    assertCurrent(ref, started);
    const isLinked = sockets.has(ref.id) || subscribing.has(ref.id);
    if (page && !isLinked && !lines.isOnPage(ref)) await lines.link(ref);
    assertCurrent(ref, started);
  }

  return {
    settledLine,
    stableConversation,

    async runningTurn(ref: ConversationRef, turnId: string): Promise<Ready> {
      const found = await stableConversation(ref);
      if (found.conversation.activeTurnId === turnId) return found;
      throw new Error(`Conversation "${ref.id}" does not have active turn "${turnId}"`);
    },

    /** As long as nothing has gone out, a command may move on to the line that replaces its own. */
    async eventually<Found>(ref: ConversationRef, find: () => Promise<Found>): Promise<Found> {
      const watch = watchOf(ref);
      for (;;) {
        const line = lines.current();
        try {
          await onceHeldAgain(ref);
          return await find();
        } catch (error) {
          const isReplaced = line !== lines.current() && watch === watchOf(ref);
          if (!isReplaced) throw error;
        }
      }
    },

    /** For commands whose refusal could only come back over a live socket. */
    async subscribed<Found extends TransportSnapshot>(
      { id }: ConversationRef,
      finding: Promise<Found>,
    ): Promise<Found> {
      const found = await finding;
      const socket = found.line.sockets.get(id);
      if (socket !== "subscribed") throw new NotSubscribedError(socket);
      return found;
    },
  };
}
