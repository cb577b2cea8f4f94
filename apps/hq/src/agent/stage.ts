import type {
  BrowserViewControl,
  MobileAgentEvent,
} from "../../../desktop/src/shared/chat-frames.ts";
import type { NoticeContent } from "../../../desktop/src/shared/conversations.ts";
import type { Arrival, SubagentTask } from "./steps.ts";

/** What the script can do to the run it plays in. Every wait ends with a throw once it is stopped. */
export interface Stage {
  emit(event: MobileAgentEvent): void;
  wait(milliseconds: number): Promise<void>;
  /** A tool call's time; true when the user stopped the step. */
  step(milliseconds: number): Promise<boolean>;
  answer(questionId: string, question: string): Promise<string>;
  subagent(task: SubagentTask): Promise<void>;
  notice(notice: Omit<NoticeContent, "type">): void;
  arrive(arrivals: readonly Arrival[]): void;
  browser(control: BrowserViewControl | "closed"): void;
  closeSockets(code: number, reason: string): void;
  /** The next steer that waits: from here on the reply answers it. */
  nextSteer(): string | null;
}
