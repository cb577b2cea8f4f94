import { compareText } from "../../../shared/compare.ts";
import { chatsByAgent } from "../../chat-state/chats-by-agent.ts";
import { reuse } from "../../lib/reuse.ts";
import {
  type CharacterBubble,
  type CharacterModel,
  type CharacterState,
  type Glyph,
  type OfficeAgent,
  type OfficeInput,
  type OfficeModel,
  STATES,
  type StateKind,
} from "./model.ts";
import { isOffline, stateFor } from "./state.ts";
import { truncateLine } from "./text.ts";

/** The states that have a bubble; where room is short, the earlier one gets it. */
const BUBBLE_PRIORITY: readonly StateKind[] = ["needs_you", "errored", "working", "done"];
const DIMMED: readonly StateKind[] = ["offline", "disabled", "unknown"];

export function deriveOffice(input: OfficeInput): OfficeModel {
  const chats = chatsByAgent(input.conversations, null);
  const needs = Map.groupBy(input.needsYou.items, ({ agentId }) => agentId);
  const characters = input.agents.toSorted(byDesk).map((agent) => {
    const facts = { agent, chats: chats.get(agent.id) ?? [], needs: needs.get(agent.id) ?? [] };
    return characterFor(agent, stateFor(facts, input));
  });

  return {
    connection: connectionOf(input),
    characters,
    bubbleQueue: queueForBubbles(characters, input),
    partial:
      !input.conversationsComplete &&
      characters.some(({ agentId, state }) => state.kind === "unknown" && !chats.has(agentId)),
    areNeedsRead: input.needsYou.isRead,
  };
}

/** The next model with all of the previous one that hasn't changed, which so isn't drawn again. */
export function shareCharacters(previous: OfficeModel | null, next: OfficeModel): OfficeModel {
  if (!previous) return next;
  const known = new Map(previous.characters.map((character) => [character.agentId, character]));
  const characters = next.characters.map((one) => reuse(known.get(one.agentId), one));
  return reuse(previous, { ...next, characters });
}

/** The order of characters and desks. */
const byDesk = (a: OfficeAgent, b: OfficeAgent): number =>
  compareText(a.registeredAt, b.registeredAt) || compareText(a.id, b.id);

export const byBubblePriority = (a: CharacterModel, b: CharacterModel): number =>
  BUBBLE_PRIORITY.indexOf(a.state.kind) - BUBBLE_PRIORITY.indexOf(b.state.kind);

function connectionOf(input: OfficeInput): OfficeModel["connection"] {
  if (isOffline(input)) return "disconnected";
  return input.gatewayStatus === "starting" ? "connecting" : "connected";
}

const characterFor = ({ id, name }: OfficeAgent, state: CharacterState): CharacterModel => ({
  agentId: id,
  name,
  mood: STATES[state.kind].mood,
  state,
  bubble: bubbleFor(state),
  glyph: glyphFor(state),
  beacon: state.kind === "needs_you" || state.kind === "errored",
  canWander: state.kind === "idle",
  dimmed: DIMMED.includes(state.kind),
});

function glyphFor({ kind, needsKind, live }: CharacterState): Glyph {
  if (needsKind === "question" || live?.phase === "asking") return "question";
  return needsKind === "limit" ? "gauge" : STATES[kind].glyph;
}

function bubbleFor(state: CharacterState): CharacterBubble | null {
  const { kind, label, needsTitle, live, workLine } = state;
  if (!BUBBLE_PRIORITY.includes(kind)) return null;
  const line = needsTitle ?? live?.subject ?? live?.text ?? workLine;
  return {
    tone: live?.phase === "thinking" ? "thought" : "speech",
    label,
    ...(line && { line: truncateLine(line) }),
    mono: needsTitle === undefined && live?.subject !== undefined,
  };
}

/** Without those whose bubble tells no more than the badge. */
function queueForBubbles(
  characters: readonly CharacterModel[],
  { conversations }: OfficeInput,
): string[] {
  const times = new Map(conversations.map(({ id, updatedAt }) => [id, updatedAt]));
  const updatedAt = ({ state }: CharacterModel) => times.get(state.conversationId ?? "") ?? "";
  return characters
    .filter(({ bubble, state }) => bubble?.line || state.live?.toolName)
    .sort((a, b) => byBubblePriority(a, b) || compareText(updatedAt(b), updatedAt(a)))
    .map(({ agentId }) => agentId);
}
