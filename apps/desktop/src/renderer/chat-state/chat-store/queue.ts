import type { MobileImage, MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import { inTime } from "../../../shared/in-time.ts";
import { isRevisionConflict } from "../chat-errors.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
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

  async function command(
    key: ConversationKey,
    send: () => Promise<MobileSequencedFrame>,
  ): Promise<void> {
    const isOpen = inner.whileOpen(key);
    try {
      const frame = await inner.onceOpen(key, send);
      const isPlaced = await acknowledge(context, key, isOpen, frame);
      // The chat was left: no frame tells its row of the new revision.
      if (!isPlaced) void inner.refreshSummary(key);
    } catch (error) {
      // The next try has to start from the queue as it is now.
      if (isRevisionConflict(error)) await inner.refreshProjection(key).catch(() => {});
      throw error;
    }
  }

  /** What the HQ does later, its frames still tell. */
  const change = (key: ConversationKey, send: () => Promise<MobileSequencedFrame>): Promise<void> =>
    inTime(command(key, send), COMMAND_PATIENCE_MS, new Error(UNCONFIRMED));

  return {
    async enqueueInput(key, { behavior, activeTurnId, commandId, inputId, text, images }) {
      const request = {
        commandId,
        inputId,
        text,
        ...withImages(images),
        ...(behavior === "followUp" || activeTurnId === null
          ? { behavior: "followUp" as const }
          : { behavior, expectedActiveTurnId: activeTurnId }),
      };
      noteRead(context, key);
      await command(key, () => chat.chatEnqueueInput(refOf(key), request));
      trackSent(track, images.length);
    },

    async editFollowUp(key, inputId, expectedRevision, text, images) {
      const request = {
        commandId: randomId(),
        inputId,
        expectedRevision,
        text,
        ...withImages(images),
      };
      await change(key, () => chat.chatEditFollowUp(refOf(key), request));
    },

    async removeFollowUp(key, inputId, expectedRevision) {
      await change(key, () =>
        chat.chatRemoveFollowUp(refOf(key), randomId(), inputId, expectedRevision),
      );
    },

    async resumeFollowUps(key) {
      const queue = () => get().projections[key];
      try {
        await change(key, () =>
          chat.chatResumeFollowUps(refOf(key), randomId(), queue()?.queueRevision ?? 0),
        );
      } catch (error) {
        // Somebody else was faster.
        if (!isRevisionConflict(error) || queue()?.queuePaused) throw error;
      }
    },
  } satisfies Partial<ChatActions>;
}

const withImages = (images: readonly MobileImage[] | undefined) => images?.length && { images };
