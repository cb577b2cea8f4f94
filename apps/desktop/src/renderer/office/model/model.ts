import type { AgentRecord } from "../../../shared/agents.ts";
import type { ConversationListResult, ConversationSummary } from "../../../shared/conversations.ts";
import type { GatewayStatus } from "../../../shared/hq.ts";
import type { NeedsYouItem, NeedsYouKind } from "../../../shared/work.ts";
import type { Reply } from "../../chat-state/projection/replies.ts";
import type { AgentWork } from "../../hq-state/work-store.ts";
import type { PetMood } from "../../pets/moods.ts";

export type OfficeAgent = Pick<AgentRecord, "id" | "name" | "status" | "registeredAt">;

/** All that the office is derived from. */
export interface OfficeInput {
  readonly agents: readonly OfficeAgent[];
  readonly conversations: readonly ConversationSummary[];
  /** Who has no chat there has none. */
  readonly conversationsComplete: boolean;
  readonly conversationAuthority: ConversationListResult["authority"];
  readonly gatewayOnline: boolean;
  readonly gatewayStatus: GatewayStatus | null;
  /** Without the snoozed ones; what can't be read may hold more. */
  readonly needsYou: { readonly items: readonly NeedsYouItem[]; readonly isRead: boolean };
  /** By agent. */
  readonly work: Readonly<Record<string, AgentWork>>;
  readonly outcomes: Outcomes;
  /** By conversation, for those that the office holds open. */
  readonly live: Readonly<Record<string, LiveDetail>>;
}

/** By conversation: how the runs ended that the user hasn't looked at yet. */
export type Outcomes = Readonly<Record<string, RunOutcome>>;

export interface RunOutcome {
  readonly conversationId: string;
  readonly runId: string;
  readonly outcome: Exclude<Reply["status"], "streaming">;
  /** The conversation's latest change by then. */
  readonly updatedAt: string;
}

export interface LiveDetail {
  readonly phase: "thinking" | "tool" | "speaking" | "child" | "asking";
  readonly toolName?: string;
  /** The file, the command or whatever else the tool works on. */
  readonly subject?: string;
  readonly text?: string;
}

export interface OfficeModel {
  readonly connection: "connected" | "connecting" | "disconnected";
  /** Character number i sits at desk number i. */
  readonly characters: readonly CharacterModel[];
  /** The agents whose bubbles show by themselves, as far as the room has places for them. */
  readonly bubbleQueue: readonly string[];
  /** Some agent's chats haven't been read. */
  readonly partial: boolean;
  readonly areNeedsRead: boolean;
}

export interface CharacterModel {
  readonly agentId: string;
  readonly name: string;
  readonly mood: PetMood;
  readonly state: CharacterState;
  readonly bubble: CharacterBubble | null;
  readonly glyph: Glyph;
  /** It asks for the user's attention. */
  readonly beacon: boolean;
  readonly canWander: boolean;
  readonly dimmed: boolean;
}

/** What a character can be at: what that is called, and how it is shown. */
export const STATES = {
  offline: { label: "HQ offline", glyph: "unplug", mood: "idle" },
  disabled: { label: "Disabled", glyph: "minus", mood: "idle" },
  needs_you: { label: "Needs you", glyph: "bell", mood: "needs" },
  working: { label: "Working", glyph: "play", mood: "working" },
  errored: { label: "Failed", glyph: "cross", mood: "error" },
  limited: { label: "Limit reached", glyph: "gauge", mood: "idle" },
  done: { label: "Finished", glyph: "check", mood: "done" },
  unknown: { label: "Unknown", glyph: "help", mood: "idle" },
  idle: { label: "Idle", glyph: "moon", mood: "idle" },
} as const satisfies Record<string, { label: string; glyph: Glyph; mood: PetMood }>;

export type StateKind = keyof typeof STATES;

export interface CharacterState {
  readonly kind: StateKind;
  readonly label: string;
  /** Where opening the character leads. */
  readonly conversationId: string | null;
  /** The need hides a running turn. */
  readonly alsoWorking: boolean;
  readonly needsKind?: NeedsYouKind;
  readonly needsTitle?: string;
  /** The need, where only its card in the inbox can settle it. */
  readonly inboxItemId?: string;
  readonly live?: LiveDetail;
  readonly workLine?: string;
}

export interface CharacterBubble {
  readonly tone: "speech" | "thought";
  readonly label: string;
  readonly line?: string;
  /** The line is what a tool works on. */
  readonly mono: boolean;
}

export type Glyph =
  "question" | "bell" | "gauge" | "play" | "cross" | "check" | "moon" | "minus" | "unplug" | "help";
