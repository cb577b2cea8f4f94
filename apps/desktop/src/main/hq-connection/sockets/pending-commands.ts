/*
 * Keeps chat commands from their first send until a sequenced frame acknowledges them or they are
 * rejected. The conversation socket sends through it, passes it the frames it applies, and calls
 * `writeAll` after each subscription, so a command can outlive the socket that first carried it.
 * An entry leaves the map as its promise settles.
 */
import type { PromiseCommandFrame } from "../../../shared/chat-commands.ts";
import type {
  AcceptedFrame,
  InputTransitionFrame,
  MobileSequencedFrame,
  QueueTransitionFrame,
} from "../../../shared/chat-frames.ts";
import { hasWaitedLong } from "../../../shared/message-patience.ts";
import { connectionLost } from "./socket-errors.ts";

/** The frame that acknowledges each command. */
export interface Acknowledgements {
  message: AcceptedFrame;
  enqueue_input: InputTransitionFrame;
  edit_follow_up: InputTransitionFrame;
  remove_follow_up: InputTransitionFrame;
  resume_follow_ups: QueueTransitionFrame;
}

const acknowledgedBy = {
  message: "accepted",
  enqueue_input: "input_accepted",
  edit_follow_up: "input_updated",
  remove_follow_up: "input_removed",
  resume_follow_ups: "queue_resumed",
} as const satisfies Record<keyof Acknowledgements, MobileSequencedFrame["type"]>;

interface PendingCommand {
  readonly frame: PromiseCommandFrame;
  readonly reply: PromiseWithResolvers<MobileSequencedFrame>;
  readonly since: number;
}

/** The commands that the HQ has yet to acknowledge. `write` answers whether one went out. */
export function createPendingCommands(write: (frame: PromiseCommandFrame) => boolean) {
  const pending = new Map<string, PendingCommand>();

  function reject(id: string, reason: Error): void {
    pending.get(id)?.reply.reject(reason);
    pending.delete(id);
  }

  return {
    send<Frame extends PromiseCommandFrame>(frame: Frame) {
      const waiting = pending.get(frame.id);
      // Sending the same id with the same content joins the waiting promise and writes the frame
      // again, but keeps the first `since`. The comparison is of JSON text, so even another key
      // order counts as different.
      if (waiting && JSON.stringify(waiting.frame) !== JSON.stringify(frame)) {
        throw new Error(`Chat command "${frame.id}" is already pending`);
      }
      const command = waiting ?? {
        frame,
        reply: Promise.withResolvers<MobileSequencedFrame>(),
        since: Date.now(),
      };
      // Stored before the write, whose result is ignored: a frame that couldn't go out must be
      // here for the next `writeAll`.
      pending.set(frame.id, command);
      write(frame);
      return command.reply.promise as Promise<Acknowledgements[Frame["type"]]>;
    },

    typeOf: (id: string) => pending.get(id)?.frame.type,

    acknowledge(frame: MobileSequencedFrame): void {
      const command = frame.id === undefined ? undefined : pending.get(frame.id);
      // The id alone isn't enough: `input_updated` with the id of a waiting `message` leaves it
      // pending.
      if (!command || acknowledgedBy[command.frame.type] !== frame.type) return;
      pending.delete(command.frame.id);
      command.reply.resolve(frame);
    },

    reject,
    rejectAll(reasonFor: (id: string) => Error): void {
      for (const id of pending.keys()) reject(id, reasonFor(id));
    },

    /** Ends with the first that can't go out. */
    writeAll(): void {
      for (const { frame, since } of pending.values()) {
        // Age counts from the first send, not the last write. An expired command is rejected and
        // the loop goes on.
        if (hasWaitedLong(since)) reject(frame.id, connectionLost());
        else if (!write(frame)) return;
      }
    },
  };
}
