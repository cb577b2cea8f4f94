import type { MobileAgentEvent, SubagentProgressFrame } from "../../../shared/chat-frames.ts";
import type { ConversationProjection, LiveSegment } from "./model.ts";
import { withSegment } from "./segments.ts";

/** Puts a sub-agent's latest progress into the running reply that started it. */
export function applySubagentProgress(
  projection: ConversationProjection,
  { event }: SubagentProgressFrame,
): ConversationProjection {
  for (const segment of projection.liveSegments.values()) {
    if (runsSubagent(segment, event.subagentId)) {
      return withSegment(projection, { ...segment, events: withProgress(segment.events, event) });
    }
  }
  return projection;
}

const isAbout = (event: MobileAgentEvent, type: string, subagentId: string) =>
  event.type === type && event.subagentId === subagentId;

const runsSubagent = ({ status, events }: LiveSegment, subagentId: string): boolean =>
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
  return place < 0 ? [...events, { ...progress }] : events.with(place, { ...progress });
}
