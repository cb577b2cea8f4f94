/*
 * Folds a sub-agent's progress event into the streaming reply whose events show that sub-agent
 * started and not yet finished. The reply is looked up first, then its event list is rebuilt, and
 * withMessage stores the copy, so the projection passed in stays as it was.
 */
import type { MobileAgentEvent, SubagentProgressFrame } from "../../../shared/chat-frames.ts";
import type { ConversationProjection } from "./model.ts";
import { isReply, type Reply, withMessage } from "./replies.ts";

/** Puts a sub-agent's latest progress into the running reply that started it. */
export function applySubagentProgress(
  projection: ConversationProjection,
  { event }: SubagentProgressFrame,
): ConversationProjection {
  const reply = projection.messages
    .values()
    .filter(isReply)
    .find((one) => runsSubagent(one, event.subagentId));
  // Progress that comes before the start, after the finish or once the reply has stopped streaming
  // is dropped, and the same projection object comes back.
  if (!reply) return projection;
  const events = withProgress(reply.content.events, event);
  return withMessage(projection, { ...reply, content: { type: "assistant", events } });
}

const isAbout = (event: MobileAgentEvent, type: string, subagentId: string) =>
  event.type === type && event.subagentId === subagentId;

const runsSubagent = ({ status, content: { events } }: Reply, subagentId: string): boolean =>
  status === "streaming" &&
  events.some((event) => isAbout(event, "subagent_started", subagentId)) &&
  !events.some((event) => isAbout(event, "subagent_finished", subagentId));

/** One progress event per sub-agent: the latest takes the place of the first. */
function withProgress(
  events: readonly MobileAgentEvent[],
  progress: SubagentProgressFrame["event"],
): readonly MobileAgentEvent[] {
  const place = events.findIndex((event) =>
    isAbout(event, "subagent_progress", progress.subagentId),
  );
  // With [started a, progress a, text], new progress for a lands at index 1 and the length stays
  // 3. The check for -1 matters: `with(-1)` would overwrite the last event.
  return place < 0 ? [...events, { ...progress }] : events.with(place, { ...progress });
}
