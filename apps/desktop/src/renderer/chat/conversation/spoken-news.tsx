import { useState } from "react";
import type { HeldAction } from "../../../shared/connected-accounts.ts";
import type { ConversationProjection } from "../../chat-state/projection/model.ts";
import { newestReply, type Reply } from "../../chat-state/projection/replies.ts";
import { ASK_USER_QUESTION_TOOL } from "../../chat-state/question-card.ts";
import { useHeldActions } from "../../integrations/held-actions.ts";

interface SpokenNewsProps {
  projection: ConversationProjection;
  agentName: string;
}

/**
 * Lets a screen reader tell that the agent has answered, stopped, or waits for the user. The reply itself
 * isn't read out as it grows: that would begin anew with every word.
 */
export function SpokenNews({ projection, agentName }: SpokenNewsProps) {
  const reply = newestReply(projection);
  const turn = reply?.turnId;
  const held = useHeldActions(projection.conversation.id);
  const asked = reply?.content.events.flatMap(({ id }) => held?.get(String(id)) ?? []);
  const news = reply && (asked?.length ? askFor(asked) : newsOf(reply));
  const [before] = useState({ turn, news });
  const isNew = turn !== before.turn || news !== before.news;
  return (
    <p role="status" className="sr-only">
      {isNew && news && `${agentName} ${news}`}
    </p>
  );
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
      return last?.type === "question" ? `asks: ${last.question}` : null;
    case "completed": {
      const lastCall = events.findLast(({ type }) => type === "tool_use_start");
      return lastCall?.name === ASK_USER_QUESTION_TOOL ? "has a question." : "has answered.";
    }
    case "cancelled":
      return "has stopped.";
    case "interrupted":
      return "was interrupted.";
    default:
      return null;
  }
}
