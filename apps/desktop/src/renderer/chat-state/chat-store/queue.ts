import type { MobileImage, MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import { inTime } from "../../../shared/in-time.ts";
import { isRevisionConflict } from "../chat-errors.ts";
import { type ConversationKey, refOf } from "../conversation-keys.ts";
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

  function queueOf(key: ConversationKey): ConversationProjection {
    const projection = get().projections[key];
    if (!projection) throw new Error("Conversation input queue unavailable");
    return projection;
  }

  async function command<Frame extends MobileSequencedFrame>(
    key: ConversationKey,
    send: () => Promise<Frame>,
    onTaken?: () => void,
  ): Promise<Frame> {
    const isOpen = inner.whileOpen(key);
    try {
      const frame = await inner.onceOpen(key, send);
      onTaken?.();
      const isPlaced = await acknowledge(context, key, isOpen, frame);
      // The chat was left: no frame tells its row of the new revision.
      if (!isPlaced) void inner.refreshSummary(key);
      return frame;
    } catch (error) {
      // The next try has to start from the queue as it is now.
      if (isRevisionConflict(error)) await inner.refreshProjection(key).catch(() => {});
      throw error;
    }
  }

  /** What the HQ does later, its frames still tell. */
  const change = <Frame extends MobileSequencedFrame>(
    key: ConversationKey,
    send: () => Promise<Frame>,
  ): Promise<Frame> => inTime(command(key, send), COMMAND_PATIENCE_MS, new Error(UNCONFIRMED));

  return {
    async enqueueInput(key, { behavior, text, images, ...known }) {
      const { conversation } = queueOf(key);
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
      noteRead(context, key);
      const { input } = await command(
        key,
        () => chat.chatEnqueueInput(refOf(key), request),
        () => trackSent(track, images?.length),
      );
      return input;
    },

    async editFollowUp(key, inputId, expectedRevision, text, images) {
      queueOf(key);
      const request = {
        commandId: randomId(),
        inputId,
        expectedRevision,
        text,
        ...withImages(images),
      };
      return (await change(key, () => chat.chatEditFollowUp(refOf(key), request))).input;
    },

    async removeFollowUp(key, inputId, expectedRevision) {
      queueOf(key);
      await change(key, () =>
        chat.chatRemoveFollowUp(refOf(key), randomId(), inputId, expectedRevision),
      );
    },

    async resumeFollowUps(key) {
      try {
        await change(key, () =>
          chat.chatResumeFollowUps(refOf(key), randomId(), queueOf(key).queueRevision),
        );
      } catch (error) {
        // Somebody else was faster.
        if (!isRevisionConflict(error) || queueOf(key).queuePaused) throw error;
      }
    },
  } satisfies Partial<ChatActions>;
}

const withImages = (images: readonly MobileImage[] | undefined) => images?.length && { images };
