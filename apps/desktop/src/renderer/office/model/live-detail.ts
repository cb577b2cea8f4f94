import type { MobileAgentEvent } from "../../../shared/chat-frames.ts";
import { isNonemptyString } from "../../../shared/records.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestReply, type Reply } from "../../chat-state/projection/replies.ts";
import { ASK_USER_QUESTION_TOOL } from "../../chat-state/question-card.ts";
import { summarize } from "../../chat-state/tool-input.ts";
import { currentStep } from "../../chat-state/tool-step.ts";
import { memoByIdentity } from "../../lib/memo.ts";
import { withoutMarks } from "../../words/without-marks.ts";
import type { LiveDetail } from "./model.ts";
import { lastSentence, MAX_LINE, oneLine } from "./text.ts";

type Events = readonly MobileAgentEvent[];

/** What the turn that runs in a conversation is doing. */
export function deriveLiveDetail(projection: ConversationProjection): LiveDetail | undefined {
  const { activeTurnId } = projection.conversation;
  const reply =
    newestReply(projection, ({ runId }) => runId === activeTurnId) ??
    newestReply(projection, isStreaming);
  return reply && isStreaming(reply) ? detailOf(reply.content.events) : undefined;
}

const isStreaming = ({ status }: Reply): boolean => status === "streaming";

const detailOf = memoByIdentity((events: Events): LiveDetail | undefined => {
  const tool = currentStep(events);
  // After a "question" the run stands still until the user has answered it.
  if (tool?.name === ASK_USER_QUESTION_TOOL || events.at(-1)?.type === "question") {
    return { phase: "asking" };
  }
  if (tool) {
    const subject = summarize(tool.name, tool.input);
    return { phase: "tool", toolName: tool.name, ...(subject && { subject }) };
  }
  if (hasRunningSubagent(events)) return { phase: "child" };
  const text = lastSentence(latestSpeech(events));
  if (text) return { phase: "speaking", text };
  return events.some(({ type }) => type === "thinking_delta") ? { phase: "thinking" } : undefined;
});

function hasRunningSubagent(events: Events): boolean {
  const running = new Set<unknown>();
  for (const { type, subagentId } of events) {
    if (type === "subagent_started" && isNonemptyString(subagentId)) running.add(subagentId);
    if (type === "subagent_finished") running.delete(subagentId);
  }
  return running.size > 0;
}

/** Only as much of the words since the last tool as a line can show, however long the reply is. */
function latestSpeech(events: Events): string {
  let speech = "";
  for (let at = events.length - 1; at >= 0; at -= 1) {
    const event = events[at];
    if (event?.type === "tool_result" || oneLine(speech).length > 2 * MAX_LINE) break;
    if (event?.type === "text_delta" && isNonemptyString(event.text)) speech = event.text + speech;
  }
  return withoutMarks(speech);
}
