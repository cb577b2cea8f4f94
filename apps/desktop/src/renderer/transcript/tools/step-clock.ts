import { onHqSwitch } from "../../hq-state/hq-store.ts";

const firstSeen = new Map<string, number>();
onHqSwitch(() => firstSeen.clear());

/** When the page first drew a running tool call: every place that tells its time counts from there. */
export function toolStartedAt(toolCallId: string): number {
  const startedAt = firstSeen.get(toolCallId) ?? Date.now();
  firstSeen.set(toolCallId, startedAt);
  return startedAt;
}

export const forgetTool = (toolCallId: string): void => void firstSeen.delete(toolCallId);
