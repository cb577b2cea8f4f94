import type { MobileSequencedFrame } from "../../shared/chat-frames.ts";
import type { Track } from "../lib/usage.ts";

const MAX_TURN_DURATION_MS = 86_400_000;
const MAX_TOOL_CALLS = 10_000;

export interface TurnTracker {
  started(conversation: string, turnId: string): void;
  /** The HQ didn't take the turn. */
  failed(conversation: string, turnId: string): void;
  frame(conversation: string, frame: MobileSequencedFrame): void;
}

/** Times the replies to this window's messages: the last turn of each conversation. */
export function createTurnTracker(emit: Track, now: () => number = Date.now): TurnTracker {
  const turns = new Map<string, { turnId: string; startedAt: number; toolCalls: number }>();

  return {
    started(conversation, turnId) {
      turns.set(conversation, { turnId, startedAt: now(), toolCalls: 0 });
    },
    failed(conversation, turnId) {
      if (turns.get(conversation)?.turnId === turnId) turns.delete(conversation);
    },
    frame(conversation, frame) {
      const turn = turns.get(conversation);
      if (!turn || !("runId" in frame) || frame.runId !== turn.turnId) return;
      if (frame.type === "event") {
        if (frame.event.type === "tool_use_start") turn.toolCalls += 1;
        return;
      }
      if (frame.type !== "done" && frame.type !== "error") return;
      turns.delete(conversation);
      emit("turn_finished", {
        outcome: outcomeOf(frame),
        duration_ms: Math.min(Math.max(now() - turn.startedAt, 0), MAX_TURN_DURATION_MS),
        tool_call_count: Math.min(turn.toolCalls, MAX_TOOL_CALLS),
      });
    },
  };
}

function outcomeOf(frame: Extract<MobileSequencedFrame, { type: "done" | "error" }>) {
  if (frame.type === "error" || frame.outcome === "interrupted") return "error";
  return frame.outcome === "cancelled" ? "cancelled" : "done";
}
