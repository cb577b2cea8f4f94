import type { MobileAgentEvent, MobileImage } from "../../../desktop/src/shared/chat-frames.ts";
import type { MobileApiError } from "../../../desktop/src/shared/hq-error.ts";
import type { RunError } from "../chat/turns.ts";

/** One thing that the scripted agent does. Scenarios are lists of these, as data. */
export type Step =
  | { readonly say: string; readonly wordsPerSecond?: number }
  | { readonly think: string }
  | { readonly event: MobileAgentEvent }
  | { readonly tool: ToolCall }
  | { readonly waitMs: number }
  /** Waits for the user's answer and takes it up. */
  | { readonly ask: { readonly question: string; readonly options?: readonly string[] } }
  /** The sub-agent works in a conversation of its own. */
  | { readonly subagent: SubagentTask }
  /** All of them work at the same time. */
  | { readonly together: readonly SubagentTask[] }
  | { readonly fail: RunError }
  | { readonly closeSocket: { readonly code: number; readonly reason?: string } }
  /** Only as the first step: the message is refused instead of run. */
  | { readonly refuse: MobileApiError };

export interface ToolCall {
  readonly name: string;
  readonly input: Readonly<Record<string, unknown>>;
  readonly result: string;
  readonly isError?: boolean;
  readonly details?: Readonly<Record<string, unknown>>;
  readonly images?: readonly MobileImage[];
  /** How long the call runs; "Stop step" ends it early. */
  readonly seconds?: number;
}

export interface SubagentTask {
  readonly name: string;
  readonly type: string;
  readonly description: string;
  /** Takes no further messages. */
  readonly oneShot?: boolean;
  readonly steps: readonly Step[];
  readonly report: string;
}
