import type {
  BrowserViewControl,
  MessageOrigin,
  MobileAgentEvent,
  MobileImage,
} from "@orvanta/desktop/shared/chat-frames.ts";
import type { NoticeContent } from "@orvanta/desktop/shared/conversations.ts";
import type { MobileApiError } from "@orvanta/desktop/shared/hq-error.ts";
import type { RunError } from "../chat/turns.ts";

/** One thing that the scripted agent does. Scenarios are lists of these, as data. */
export type Step =
  | { readonly say: string; readonly wordsPerSecond?: number }
  | { readonly think: string }
  | { readonly event: MobileAgentEvent }
  | { readonly tool: ToolCall }
  /** Changes something that the HQ keeps; the steps that it gives are played next. */
  | { readonly act: (scene: Scene) => readonly Step[] | Promise<readonly Step[]> }
  | { readonly waitMs: number }
  /** Waits for the user's answer and takes it up. */
  | { readonly ask: Question }
  /** Sub-agents that work at the same time, each in a conversation of its own. */
  | { readonly subagents: readonly SubagentTask[] }
  /** A line of the HQ itself in the transcript. */
  | { readonly notice: Omit<NoticeContent, "type"> }
  /** Messages of other senders: each starts a run once this one has ended. */
  | { readonly arrive: readonly Arrival[] }
  /** Opens the browser that "View browser" shows, hands it to someone, or closes it. */
  | { readonly browser: BrowserViewControl | "closed" }
  | { readonly fail: RunError }
  | { readonly closeSocket: { readonly code: number; readonly reason?: string } }
  /** Only as the first step: the message is refused instead of run. */
  | { readonly refuse: MobileApiError };

/** Where a step is played. */
export interface Scene {
  readonly agentId: string;
  readonly conversationId: string;
  readonly runId: string;
}

export interface ToolCall {
  /** For a call that something else refers to. */
  readonly id?: string;
  readonly name: string;
  readonly input: Readonly<Record<string, unknown>>;
  readonly result: string;
  readonly isError?: boolean;
  readonly details?: Readonly<Record<string, unknown>>;
  readonly images?: readonly MobileImage[];
  /** How long the call runs; "Stop step" ends it early. */
  readonly seconds?: number;
}

export interface Question {
  readonly question: string;
  readonly options?: readonly string[];
}

export interface SubagentTask {
  readonly name: string;
  readonly type: string;
  readonly description: string;
  /** Takes no further messages. */
  readonly oneShot?: boolean;
  /** Nobody waits for it: its report starts a run of its own. */
  readonly background?: boolean;
  readonly model?: string;
  readonly steps: readonly Step[];
  readonly report: string;
}

export interface Arrival {
  readonly origin: MessageOrigin;
  readonly text: string;
  /** The fields beside `kind`. */
  readonly detail?: Readonly<Record<string, unknown>>;
}
