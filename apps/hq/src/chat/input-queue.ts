/*
 * Keeps the inputs that wait in a conversation until they start a run, are removed or fail. The
 * inputs are rows in the store, while their count, revision and pause state are in the
 * conversation's summary. So a function changes the rows first and then has `touch` bring the
 * summary into line, mostly through `tell`, which also adds the frame for the followers. The
 * functions that write take a draft and thus work inside `log.change`; a turn that `deliverNext`
 * gives must be started by the caller after that.
 */
import { randomUUID } from "node:crypto";
import type {
  EditFollowUpFrame,
  EnqueueInputFrame,
  RemoveFollowUpFrame,
  ResumeFollowUpsFrame,
} from "@orvanta/desktop/shared/chat-commands.ts";
import type { PendingInput } from "@orvanta/desktop/shared/chat-frames.ts";
import { Failure } from "../failure.ts";
import type { ConversationStore } from "../store/conversation-store.ts";
import type { ConversationDraft } from "./conversation-log.ts";
import { beginRun, type Turn, userContent } from "./turns.ts";

type InputFrameType = "input_accepted" | "input_updated" | "input_removed" | "input_failed";

/** The steers and follow-ups that wait in a conversation. Each function changes a draft. */
export function createInputQueue(store: ConversationStore) {
  // Reads the store each time, so it sees rows put or removed earlier in the same change.
  const waiting = (conversationId: string, kind: PendingInput["kind"]) =>
    store.inputs(conversationId).filter((input) => input.kind === kind);

  /** Every change of the queue has its own revision. */
  const touch = (draft: ConversationDraft): number => {
    // Must run after the rows have changed, or the count would be one off. Only follow-ups are
    // counted: a steer raises the revision but leaves `pendingCount` as it was.
    const queueRevision = draft.summary.queueRevision + 1;
    draft.patch({ queueRevision, pendingCount: waiting(draft.summary.id, "follow_up").length });
    return queueRevision;
  };

  // `touch` runs while the frame's body is being built, so the frame carries the new revision: a
  // queue at 4 sends 5.
  const tell = (draft: ConversationDraft, type: InputFrameType, id: string, input: PendingInput) =>
    draft.frame({ type, id, queueRevision: touch(draft), input });

  // `touch` comes before the frame because `pendingFollowUpCount` is read from the summary it has
  // just patched. The id is left out when no command asked for the switch, as in `remove` and
  // `pause`.
  const schedule = (draft: ConversationDraft, paused: boolean, id?: string): number => {
    draft.patch({ pendingScheduling: paused ? "paused" : "running" });
    const queueRevision = touch(draft);
    return draft.frame({
      type: paused ? "queue_paused" : "queue_resumed",
      id,
      queueRevision,
      queuePaused: paused,
      pendingFollowUpCount: draft.summary.pendingCount,
    });
  };

  const followUp = (draft: ConversationDraft, inputId: string, revision: number): PendingInput => {
    // An input that is gone, or is a steer, gives undefined here and fails just like one with an
    // outdated revision.
    const input = waiting(draft.summary.id, "follow_up").find((one) => one.inputId === inputId);
    if (input?.revision === revision) return input;
    throw new Failure("revision_conflict", "This Follow Up has changed or was already sent.");
  };

  return {
    enqueue(
      draft: ConversationDraft,
      frame: Omit<EnqueueInputFrame, "type" | "agentId" | "channelId" | "conversationId">,
      kind: PendingInput["kind"],
    ): number {
      const { id, inputId, text, images, behavior, expectedActiveTurnId } = frame;
      const now = new Date().toISOString();
      // `enqueueOrder` foresees the revision that `tell` is about to set: at queue revision 7 the
      // input gets order 8 and its frame says 8 too. As that revision only grows, later inputs get
      // higher orders. Only a steer is tied to a turn.
      const input: PendingInput = {
        inputId,
        kind,
        text,
        images,
        state: "queued",
        revision: 1,
        enqueueOrder: draft.summary.queueRevision + 1,
        createdAt: now,
        updatedAt: now,
        targetTurnId: kind === "steer" ? expectedActiveTurnId : undefined,
        routedBy: behavior === "auto" ? "auto" : undefined,
      };
      store.putInput(draft.summary.id, input);
      return tell(draft, "input_accepted", id, input);
    },

    edit(draft: ConversationDraft, frame: EditFollowUpFrame): number {
      const input = followUp(draft, frame.inputId, frame.expectedRevision);
      // The spread keeps `enqueueOrder`, so editing doesn't change it. The revision goes from 1 to
      // 2, say, and a second edit that still expects 1 is refused.
      const edited: PendingInput = {
        ...input,
        text: frame.text,
        images: frame.images,
        revision: input.revision + 1,
        updatedAt: new Date().toISOString(),
      };
      store.putInput(draft.summary.id, edited);
      return tell(draft, "input_updated", frame.id, edited);
    },

    remove(draft: ConversationDraft, frame: RemoveFollowUpFrame): number {
      const input = followUp(draft, frame.inputId, frame.expectedRevision);
      store.removeInput(draft.summary.id, input);
      // The row is already gone; this last state of the input exists only in the frame.
      const seq = tell(draft, "input_removed", frame.id, {
        ...input,
        state: "removed",
        revision: input.revision + 1,
        updatedAt: new Date().toISOString(),
      });
      // An empty queue that stayed paused would refuse every further message.
      const { pendingCount, pendingScheduling } = draft.summary;
      // Adds a second frame, whose number is dropped: the command is acknowledged by
      // `input_removed`.
      if (pendingCount === 0 && pendingScheduling === "paused") schedule(draft, false);
      return seq;
    },

    resume(draft: ConversationDraft, frame: ResumeFollowUpsFrame): number {
      // Compares the revision of the whole queue, so any input added, edited or removed since the
      // client looked makes the request outdated.
      if (draft.summary.queueRevision !== frame.expectedQueueRevision) {
        throw new Failure("revision_conflict", "The Follow Ups have changed.");
      }
      return schedule(draft, false, frame.id);
    },

    pause(draft: ConversationDraft) {
      const { pendingCount, pendingScheduling } = draft.summary;
      // An empty queue is never paused here, and one already paused gets no second frame.
      if (pendingCount > 0 && pendingScheduling === "running") schedule(draft, true);
    },

    steers: (conversationId: string) => waiting(conversationId, "steer"),

    /** What was typed for a run that has ended stays in the transcript, marked as not delivered. */
    failSteers(draft: ConversationDraft, runId: string) {
      // The filtered list is a copy, so removing rows inside the loop skips none.
      for (const steer of waiting(draft.summary.id, "steer")) {
        const userMessageId = steer.inputId;
        store.removeInput(draft.summary.id, steer);
        // No command is behind this frame, so it gets a fresh id.
        const seq = tell(draft, "input_failed", randomUUID(), {
          ...steer,
          state: "failed",
          revision: steer.revision + 1,
          updatedAt: new Date().toISOString(),
          runId,
          userMessageId,
          failureMessage: "The response ended before this Steer could be delivered.",
        });
        // The message takes the input's id, which the frame also names as `userMessageId`, and is
        // stored with that frame's number as its first.
        draft.message(
          {
            id: userMessageId,
            turnId: runId,
            runId,
            segmentIndex: 0,
            role: "user",
            status: "failed",
            deliveryKind: "steer",
            deliveryStatus: "not_delivered",
            routedBy: steer.routedBy,
            content: userContent(steer),
          },
          seq,
        );
      }
    },

    /** Starts the run of the next follow-up, if one may go; gives what it says. */
    deliverNext(draft: ConversationDraft) {
      const { status, pendingScheduling, id, kind } = draft.summary;
      // Only the first follow-up goes; the rest wait for a later call, since `beginRun` is given
      // one input.
      const [input] = waiting(draft.summary.id, "follow_up");
      if (!input || status === "running" || pendingScheduling === "paused") return null;
      // Taken out and counted off before the run begins, so the same input can't be delivered
      // twice. No queue frame is added here; `beginRun` receives the input instead.
      store.removeInput(id, input);
      touch(draft);
      const turn: Turn = {
        runId: randomUUID(),
        text: input.text,
        images: input.images,
        // By this id a client finds its message to the sub-agent again.
        news: kind === "subagent" ? { kind, requestId: input.inputId } : undefined,
      };
      beginRun(draft, turn, input);
      return turn;
    },
  };
}

export type InputQueue = ReturnType<typeof createInputQueue>;
