import type { MobileAgentEvent } from "@orvanta/desktop/shared/chat-frames.ts";
import type { Turn } from "../chat/turns.ts";

/** Someone who follows a run from outside: the parent of a sub-agent. */
export interface RunWatcher {
  onEvent(event: MobileAgentEvent): void;
  /** The run waits for an answer to this question, or no longer. */
  onQuestion(question: string | null): void;
}

interface OpenQuestion {
  readonly text: string;
  readonly askedAt: string;
  readonly answer: (answer: string) => void;
}

/** A reply that is being played. */
export interface Run {
  readonly runId: string;
  readonly conversationId: string;
  readonly stop: AbortController;
  /** Ends the running tool call only. */
  step: AbortController;
  /** Changes with every steer. */
  segmentTurnId: string;
  /** The open questions, by their id. */
  readonly questions: Map<string, OpenQuestion>;
  /** Messages of other senders that wait for its end. */
  arrivals: readonly Turn[];
  readonly watcher: RunWatcher | undefined;
  emit(event: MobileAgentEvent): void;
}
