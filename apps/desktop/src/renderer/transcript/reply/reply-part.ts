import {
  type MobileAgentEvent,
  type ProviderFailure,
  providerFailure,
} from "../../../shared/chat-frames.ts";
import { optional, readAs } from "../../../shared/reader.ts";
import { textOf } from "../../../shared/records.ts";
import { meaningfulErrorMessage } from "../../chat-state/chat-errors.ts";
import type { QuestionCardQuestion } from "../../chat-state/question-card.ts";
import type { SubagentGroup } from "../../chat-state/subagent-groups.ts";
import { truncate } from "../../chat-state/tool-input.ts";
import type { RunningCall } from "../tools/running-step.tsx";
import type { ToolCall } from "../tools/tool-block.tsx";

/** One thing that a reply shows. */
export type ReplyPart =
  | { readonly kind: "text"; readonly text: string; readonly isGrowing?: boolean }
  | { readonly kind: "thinking"; readonly text: string }
  | { readonly kind: "tool"; readonly call: ToolCall }
  | ({ readonly kind: "step" } & RunningCall)
  | {
      readonly kind: "questions";
      readonly toolCallId: string;
      readonly questions: readonly QuestionCardQuestion[];
    }
  | {
      readonly kind: "question";
      readonly id: string;
      readonly question: string;
      readonly options: readonly string[];
      /** The agent stands at it. */
      readonly isOpen: boolean;
      readonly isAnswered: boolean;
    }
  | {
      readonly kind: "subagents";
      readonly groups: readonly SubagentGroup[];
      readonly isStreaming: boolean;
    }
  | { readonly kind: "sends"; readonly calls: readonly ToolCall[] }
  | { readonly kind: "compaction"; readonly overflow: boolean }
  | { readonly kind: "memory" | "connector"; readonly text: string }
  | {
      readonly kind: "error";
      readonly text: string;
      readonly failure: ProviderFailure | undefined;
      readonly timestamp: string | undefined;
    }
  | {
      readonly kind: "retry";
      readonly text: string;
      readonly isLive: boolean;
      readonly failure: ProviderFailure | undefined;
    }
  | { readonly kind: "unknown" };

const MAX_RETRY_REASON = 160;

/** What an event shows that stands for itself; null for one that shows nothing. */
export function partOf(event: MobileAgentEvent, isHappening: boolean): ReplyPart | null {
  switch (event.type) {
    case "question":
      return {
        kind: "question",
        id: textOf(event.id),
        question: textOf(event.question),
        options: Array.isArray(event.options) ? event.options.map(wordsOf).filter(Boolean) : [],
        isOpen: isHappening,
        isAnswered: false,
      };
    case "context_compacted":
      return { kind: "compaction", overflow: event.overflow === true };
    case "error": {
      const text = meaningfulErrorMessage(event.error);
      const timestamp = textOf(event.timestamp) || undefined;
      return text === null ? null : { kind: "error", text, failure: failureOf(event), timestamp };
    }
    case "agent_retry": {
      const words = `${isHappening ? "Retrying" : "Retried"} (attempt ${wordsOf(event.attempt)})`;
      const reason = truncate(textOf(event.reason), MAX_RETRY_REASON);
      return {
        kind: "retry",
        text: `${words} — ${reason}`,
        isLive: isHappening,
        failure: failureOf(event),
      };
    }
    case "memory_forgotten":
      return { kind: "memory", text: `Forgot: ${textOf(event.name)}` };
    case "memory_saved": {
      const words = event.action === "updated" ? "Updated memory" : "Remembered";
      return { kind: "memory", text: `${words}: ${textOf(event.description)}` };
    }
    case "mcp_server_error": {
      const { server, error } = event;
      return typeof server === "string" && typeof error === "string"
        ? { kind: "connector", text: `The ${server} connector did not start: ${error}` }
        : { kind: "unknown" };
    }
    case "tool_use_delta":
    case "response":
    case "skill_created":
    case "agent_spawned":
      return null;
    default:
      return { kind: "unknown" };
  }
}

/** An event's fields arrive unchecked. */
const failureOf = (event: MobileAgentEvent): ProviderFailure | undefined =>
  readAs("provider failure", event.providerFailure, optional(providerFailure));

const wordsOf = (value: unknown): string =>
  typeof value === "number" ? `${value}` : textOf(value);
