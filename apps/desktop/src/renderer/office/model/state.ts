import { compareText } from "../../../shared/compare.ts";
import type { ConversationSummary } from "../../../shared/conversations.ts";
import type { NeedsYouItem, NeedsYouKind } from "../../../shared/work.ts";
import { goalProgress, goalToTell, isLimited } from "../../chat-state/agent-work-line.ts";
import { isAtWork, isRunning, splitArchived } from "../../chat-state/chats-by-agent.ts";
import { agentStatusLabel, isActiveAgent } from "../../hq-state/agents-store.ts";
import {
  type CharacterState,
  type LiveDetail,
  type OfficeAgent,
  type OfficeInput,
  type RunOutcome,
  STATES,
  type StateKind,
} from "./model.ts";
import { truncateLine } from "./text.ts";

export interface AgentFacts {
  readonly agent: OfficeAgent;
  /** The latest change first. */
  readonly chats: readonly ConversationSummary[];
  readonly needs: readonly NeedsYouItem[];
}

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
  const state = (kind: StateKind, more?: Partial<CharacterState>): CharacterState => ({
    kind,
    label: STATES[kind].label,
    conversationId: picked?.id ?? null,
    alsoWorking: kind === "needs_you" && running,
    ...more,
  });

  if (isOffline(input)) return state("offline");
  const working = active.find(isAtWork);
  // What it was at when it was disabled goes on to its end.
  if (!isActiveAgent(agent) && !working) {
    return state("disabled", { label: agentStatusLabel(agent) });
  }

  const [need] = needs.toSorted((a, b) => compareText(a.createdAt, b.createdAt));
  if (need) {
    return state("needs_you", {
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
    return state("needs_you", {
      label: LIVE_LABEL.asking,
      conversationId: asking.id,
      live: { phase: "asking" },
    });
  }

  const work = input.work[agent.id];
  const goal = goalToTell(chats);
  const pursuit = goal?.status === "active" && { workLine: goalProgress(goal) };
  if (running) {
    const live = input.live[picked.id];
    return state("working", {
      ...(live && { live, label: liveLabel(live) }),
      ...pursuit,
    });
  }

  if (working) {
    return state("working", {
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
    return state("errored", { label: "Interrupted" });
  }
  if (goal?.status === "blocked") return state("errored", { label: "Goal blocked" });
  // Between two runs of a goal the failure of another chat waits, as it does while they last.
  const isElsewhere = failed && failed.conversationId !== picked?.id;
  if (failed && !(pursuit && isElsewhere)) return state("errored", failed);
  if (isLimited(goal, work)) return state("limited");
  // A goal is pursued in many runs, with a rest after each.
  if (pursuit) return state("working", pursuit);
  if (completed) return state("done", completed);
  const isRead = input.needsYou.isRead && (chats.length > 0 || input.conversationsComplete);
  return state(isRead ? "idle" : "unknown");
}

/** Where to go on: not in what was put away. */
const pickConversation = (chats: AgentFacts["chats"]) =>
  chats.find(isRunning) ?? splitArchived(chats).active[0];

const liveLabel = ({ phase, toolName }: LiveDetail): string =>
  toolName ? `${LIVE_LABEL[phase]} ${toolName}` : LIVE_LABEL[phase];
