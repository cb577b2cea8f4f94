import { compareText } from "../../../shared/compare.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import type { NeedsYouItem, NeedsYouKind } from "../../../shared/work.ts";
import { agentWorkLine } from "../../chat-state/agent-work-line.ts";
import { isAtWork, isRunning, splitArchived } from "../../chat-state/chats-by-agent.ts";
import { agentStatusLabel, isActiveAgent } from "../../hq-state/agents-store.ts";
import type {
  CharacterState,
  LiveDetail,
  OfficeAgent,
  OfficeInput,
  RunOutcome,
  StateKind,
} from "./model.ts";
import { truncateLine } from "./text.ts";

export interface AgentFacts {
  readonly agent: OfficeAgent;
  /** The latest change first. */
  readonly chats: readonly ConversationSummary[];
  readonly needs: readonly NeedsYouItem[];
}

const STATE_LABEL: Record<StateKind, string> = {
  offline: "HQ offline",
  disabled: "Disabled",
  needs_you: "Needs you",
  working: "Working",
  errored: "Failed",
  limited: "Limit reached",
  done: "Finished",
  unknown: "Unknown",
  idle: "Idle",
};

const LIVE_LABEL: Record<LiveDetail["phase"], string> = {
  thinking: "Thinking",
  tool: "Running",
  speaking: "Replying",
  child: "Waiting on a sub-agent",
  asking: "Asking you",
};

/** The needs whose title is a sentence that the character could say. */
const BUBBLE_HQ_SENTENCE: readonly NeedsYouKind[] = ["question", "limit", "thread"];
/** The needs that can be met in their chat. */
const SETTLED_IN_CHAT: readonly NeedsYouKind[] = ["question", "goal", "confirm_action"];
const GOAL_PROGRESS_PREFIX = "Working on goal";
const LIMIT_LINES = ["Limit reached", "Goal limit reached"];

/** A list of chats that hasn't come tells nothing about the HQ. */
export const isOffline = (input: OfficeInput): boolean =>
  input.gatewayStatus === "unhealthy" ||
  (!input.gatewayOnline && input.conversationAuthority !== "unresolved");

/** The first rule that fits decides. */
export function stateFor({ agent, chats, needs }: AgentFacts, input: OfficeInput): CharacterState {
  // The end of what was put away is no news.
  const { active } = splitArchived(chats);
  const picked = pickConversation(chats);
  const running = picked !== undefined && isRunning(picked);
  const state = (
    kind: StateKind,
    source: CharacterState["source"],
    more?: Partial<CharacterState>,
  ): CharacterState => ({
    kind,
    source,
    label: STATE_LABEL[kind],
    conversationId: picked?.id ?? null,
    alsoWorking: kind === "needs_you" && running,
    ...more,
  });

  if (isOffline(input)) return state("offline", "gateway");
  const working = active.find(isAtWork);
  // What it was at when it was disabled goes on to its end.
  if (!isActiveAgent(agent) && !working) {
    return state("disabled", "agent", { label: agentStatusLabel(agent) });
  }

  const [need] = needs.toSorted((a, b) => compareText(a.createdAt, b.createdAt));
  if (need) {
    return state("needs_you", "needs_you", {
      needsKind: need.kind,
      ...(BUBBLE_HQ_SENTENCE.includes(need.kind) && { needsTitle: truncateLine(need.title) }),
      ...(need.conversationId && { conversationId: need.conversationId }),
      ...((!need.conversationId || !SETTLED_IN_CHAT.includes(need.kind)) && {
        inboxItemId: need.id,
      }),
    });
  }
  const asking = chats.find(({ id }) => input.live[id]?.phase === "asking");
  if (asking) {
    return state("needs_you", "question_live", {
      label: LIVE_LABEL.asking,
      needsKind: "question_live",
      conversationId: asking.id,
      live: { phase: "asking" },
    });
  }

  const work = input.work[agent.id];
  // The office shows no clock time, so it needn't look up the user's zone.
  const workLine = agentWorkLine(chats, work, input.now, "UTC") ?? "";
  const isPursuing = workLine.startsWith(GOAL_PROGRESS_PREFIX);
  if (running) {
    const live = input.live[picked.id];
    return state("working", "conversation", {
      ...(live && { live, label: liveLabel(live) }),
      ...(isPursuing && { workLine }),
    });
  }

  if (working) {
    return state("working", "conversation", {
      label: LIVE_LABEL.child,
      conversationId: working.id,
    });
  }

  // An outcome is forgotten when its own chat is opened, which needn't be the newest one.
  const ended = (outcome: RunOutcome["outcome"]) => {
    const chat = active.find(({ id }) => input.outcomes[id]?.outcome === outcome);
    return chat && { conversationId: chat.id };
  };
  const [failed, completed] = [ended("failed"), ended("completed")];
  if (picked?.status === "interrupted") {
    return state("errored", "conversation", { label: "Interrupted" });
  }
  if (workLine === "Goal blocked") return state("errored", "goal", { label: workLine });
  // A goal is pursued in many runs, with a rest after each. Another chat's failure waits as during a run.
  if (isPursuing && failed?.conversationId !== picked?.id) {
    return state("working", "goal", { workLine });
  }
  if (failed) return state("errored", "error_frame", failed);
  if (LIMIT_LINES.includes(workLine)) {
    return state("limited", work?.autonomy?.limitReached ? "autonomy" : "goal");
  }
  if (completed) return state("done", "completed_frame", completed);
  if (chats.length === 0 && !input.conversationsComplete) return state("unknown", "list");
  return input.needsYou.isRead ? state("idle", "none") : state("unknown", "needs_you");
}

/** Where to go on: not in what was put away. */
const pickConversation = (chats: AgentFacts["chats"]) =>
  chats.find(isRunning) ?? splitArchived(chats).active[0];

const liveLabel = ({ phase, toolName }: LiveDetail): string =>
  toolName ? `${LIVE_LABEL[phase]} ${toolName}` : LIVE_LABEL[phase];
