import type { ConversationRef, ConversationSummary } from "../../../shared/conversations.ts";
import type { ConversationController } from "../conversations/conversation-controller.ts";
import { type ChatLines, type Line, requireWritableGatewayConversation } from "./chat-lines.ts";
import { NotSubscribedError } from "./chat-service-errors.ts";

/** Finds the line on which a command can go out, while subscriptions run and the HQ is reached anew. */
export function createLineFinder(lines: ChatLines, conversations: ConversationController) {
  const { start, assertCurrent, watchOf } = lines;

  /** The line once no subscription is under way on it. */
  async function settledLine(ref: ConversationRef): Promise<Line> {
    const line = start(ref);
    while (line.subscribing) {
      const { attempt } = line;
      await line.subscribing.catch((error) => {
        assertCurrent(ref, line);
        if (line.attempt === attempt) throw error;
      });
      assertCurrent(ref, line);
    }
    return line;
  }

  /** The conversation as it is with no subscription running or starting meanwhile. */
  async function stableConversation(
    ref: ConversationRef,
  ): Promise<{ line: Line; conversation: ConversationSummary }> {
    for (;;) {
      const line = await settledLine(ref);
      const { attempt } = line;
      const conversation = await requireWritableGatewayConversation(conversations, ref);
      assertCurrent(ref, line);
      if (line.attempt === attempt) return { line, conversation };
    }
  }

  /**
   * A page subscribes to its conversation, also after the HQ was reached anew. Where it has left, its
   * command does so.
   */
  async function onceHeld(ref: ConversationRef): Promise<void> {
    const line = start(ref);
    await line.awaited?.subscribed;
    assertCurrent(ref, line);
    const isLinked = line.socket !== undefined || line.subscribing !== undefined;
    if (!isLinked && !lines.isOnPage(ref)) await lines.subscribe(ref);
    assertCurrent(ref, line);
  }

  return {
    settledLine,
    stableConversation,

    /** For commands whose refusal could only come back over a live socket. */
    subscribedLine: (ref: ConversationRef): Promise<Line> => settledLine(ref).then(subscribed),

    async lineOfTurn(ref: ConversationRef, turnId: string): Promise<Line> {
      const { line, conversation } = await stableConversation(ref);
      if (conversation.activeTurnId === turnId) return subscribed(line);
      throw new Error(`Conversation "${ref.id}" does not have active turn "${turnId}"`);
    },

    /** What fails because its line was replaced is tried again on the next one. */
    async eventually<Found>(ref: ConversationRef, find: () => Promise<Found>): Promise<Found> {
      const watch = watchOf(ref);
      for (;;) {
        const line = watch?.line;
        try {
          await onceHeld(ref);
          return await find();
        } catch (error) {
          const isReplaced = line !== watch?.line && watch === watchOf(ref);
          if (!isReplaced) throw error;
        }
      }
    },
  };
}

function subscribed(line: Line): Line {
  if (line.socket === "subscribed") return line;
  throw new NotSubscribedError(line.socket);
}
