import { createContext, useContext } from "react";
import type { AnswerAttempt } from "../chat-state/chat-store/state.ts";
import type { QuestionCardControls } from "./questions/question-card-states.ts";
import type { FailedTurnRecovery, OpenProviders } from "./recovery/recovery.ts";

/**
 * What the reader may do in a transcript. The few places that need it read it here, so that a change
 * doesn't draw every message again.
 */
export interface TranscriptControls extends RecoveryControls {
  readonly questionCards?: QuestionCardControls | undefined;
  /** Absent while questions are locked. */
  readonly onAnswerQuestion?: ((questionId: string, answer: string) => void) | undefined;
  readonly answerAttempts?: Readonly<Record<string, AnswerAttempt>> | undefined;
  /** Answers whether a stop was sent; absent while no step may be stopped. */
  readonly onStopStep?: (() => boolean) | undefined;
}

/** What the reader may do about a failure of the agent's provider. */
export interface RecoveryControls {
  readonly failedTurnRecovery?: (runId: string) => FailedTurnRecovery;
  readonly onNavigateToConnections?: OpenProviders;
  readonly navigateToLogs?: () => void;
}

export const TranscriptControlsContext = createContext<TranscriptControls>({});

export const useTranscriptControls = (): TranscriptControls =>
  useContext(TranscriptControlsContext);
