import { onHqSwitch } from "../../lib/hq-store.ts";

const toolFirstSeenAt = new Map<string, number>();
onHqSwitch(() => toolFirstSeenAt.clear());

/** When the page first drew a running tool call: every place that tells its time counts from there. */
export function toolStartedAt(toolCallId: string): number {
  const startedAt = toolFirstSeenAt.get(toolCallId) ?? Date.now();
  toolFirstSeenAt.set(toolCallId, startedAt);
  return startedAt;
}

export const forgetTool = (toolCallId: string): void => void toolFirstSeenAt.delete(toolCallId);
