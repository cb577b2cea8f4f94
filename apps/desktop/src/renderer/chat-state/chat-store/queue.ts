import type { MobileImage, MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type { ConversationRef } from "../../../shared/conversations.ts";
import { inTime } from "../../../shared/in-time.ts";
import { isRevisionConflict } from "../chat-errors.ts";
import { conversationKey } from "../conversation-keys.ts";
import type { ConversationProjection } from "../projection/model.ts";
import { acknowledge } from "./acknowledge.ts";
import type { ChatContext } from "./context.ts";
import { trackSent } from "./sending.ts";
import type { ChatActions } from "./state.ts";
import { noteRead } from "./unread.ts";

/** An HQ may never answer. */
const COMMAND_PATIENCE_MS = 30_000;

const UNCONFIRMED = "Your HQ has not confirmed this change yet. You can try again.";

/** Messages that steer a running reply or wait for its end. */
export function queue(context: ChatContext) {
  const { chat, get, randomId, track, inner } = context;

  function queueOf(ref: ConversationRef): ConversationProjection {
    const projection = get().projections[conversationKey(ref)];
    if (!projection) throw new Error("Conversation input queue unavailable");
    return projection;
  }

  async function command<Frame extends MobileSequencedFrame>(
    ref: ConversationRef,
    send: () => Promise<Frame>,
    onTaken?: () => void,
  ): Promise<Frame> {
    const isOpen = inner.whileOpen(conversationKey(ref));
    try {
      const frame = await inner.onceOpen(ref, send);
      onTaken?.();
      const isPlaced = await acknowledge(context, ref, isOpen, frame);
      // The chat was left: no frame tells its row of the new revision.
      if (!isPlaced) void inner.refreshSummary(ref);
      return frame;
    } catch (error) {
      // The next try has to start from the queue as it is now.
      if (isRevisionConflict(error)) await inner.refreshProjection(ref).catch(() => {});
      throw error;
    }
  }

  /** What the HQ does later, its frames still tell. */
  const change = <Frame extends MobileSequencedFrame>(
    ref: ConversationRef,
    send: () => Promise<Frame>,
  ): Promise<Frame> => inTime(command(ref, send), COMMAND_PATIENCE_MS, new Error(UNCONFIRMED));

  return {
    async enqueueInput(ref, { behavior, text, images, ...known }) {
      const { conversation } = queueOf(ref);
      const { activeTurnId = conversation.activeTurnId } = known;
      if (behavior === "steer" && activeTurnId === null) {
        throw new Error("The response ended before this Steer could be sent");
      }
      const request = {
        commandId: known.commandId ?? randomId(),
        inputId: known.inputId ?? randomId(),
        text,
        ...withImages(images),
        ...(behavior === "followUp" || activeTurnId === null
          ? { behavior: "followUp" as const }
          : { behavior, expectedActiveTurnId: activeTurnId }),
      };
      noteRead(context, ref);
      const { input } = await command(
        ref,
        () => chat.chatEnqueueInput(ref, request),
        () => trackSent(track, images?.length),
      );
      return input;
    },

    async editFollowUp(ref, inputId, expectedRevision, text, images) {
      queueOf(ref);
      const request = {
        commandId: randomId(),
        inputId,
        expectedRevision,
        text,
        ...withImages(images),
      };
      return (await change(ref, () => chat.chatEditFollowUp(ref, request))).input;
    },

    async removeFollowUp(ref, inputId, expectedRevision) {
      queueOf(ref);
      await change(ref, () => chat.chatRemoveFollowUp(ref, randomId(), inputId, expectedRevision));
    },

    async resumeFollowUps(ref) {
      try {
        await change(ref, () =>
          chat.chatResumeFollowUps(ref, randomId(), queueOf(ref).queueRevision),
        );
      } catch (error) {
        // Somebody else was faster.
        if (!isRevisionConflict(error) || queueOf(ref).queuePaused) throw error;
      }
    },
  } satisfies Partial<ChatActions>;
}

const withImages = (images: readonly MobileImage[] | undefined) => images?.length && { images };
