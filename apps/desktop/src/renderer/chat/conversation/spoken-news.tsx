import type { HeldAction } from "../../../shared/connected-accounts.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestReply, type Reply } from "../../chat-state/projection/replies.ts";
import { ASK_USER_QUESTION_TOOL, parseQuestionCardInput } from "../../chat-state/question-card.ts";
import { useHeldActions } from "../../integrations/held-actions.ts";
import { useSpoken } from "../../lib/say.ts";

interface SpokenNewsProps {
  projection: ConversationProjection;
  agentName: string;
}

/**
 * Lets a screen reader tell how the agent is at it. It stands below the transcript, whose words are read
 * out first.
 */
export function SpokenNews({ projection, agentName }: SpokenNewsProps): null {
  const reply = newestReply(projection);
  const held = useHeldActions(projection.conversation.id);
  const asked = reply?.content.events.flatMap(({ id }) => held?.get(String(id)) ?? []);
  const news = reply ? (asked?.length ? askFor(asked) : newsOf(reply)) : null;
  // The next reply may end in the same way, and its agent be called something else meanwhile.
  useSpoken(news && `${agentName} ${news}`, { state: `${reply?.turnId} ${news}` });
  return null;
}

/** What became of an answer speaks for itself. */
function askFor(actions: readonly HeldAction[]): string | null {
  const waiting = actions.find(({ status }) => status === "pending");
  return waiting ? `waits for your answer: ${waiting.title}.` : null;
}

/** Failures speak for themselves. */
function newsOf({ status, content: { events } }: Reply): string | null {
  const last = events.at(-1);
  switch (status) {
    case "streaming":
      if (!last) return "is thinking.";
      return last.type === "question" ? `asks: ${last.question}` : null;
    case "completed": {
      const lastCall = events.findLast(({ type }) => type === "tool_use_start");
      const isAsking = lastCall?.name === ASK_USER_QUESTION_TOOL;
      const questions = isAsking && parseQuestionCardInput(lastCall.input);
      if (!questions) return "has answered.";
      return `asks: ${questions.map(({ question }) => question).join(" ")}`;
    }
    case "cancelled":
      return "has stopped.";
    case "interrupted":
      return "was interrupted.";
    default:
      return null;
  }
}
