import { isRecord } from "@orvanta/desktop/shared/records.ts";
import type { NeedsYouItem } from "@orvanta/desktop/shared/work.ts";
import type { Step } from "../agent/steps.ts";
import { QUESTION_TOOL } from "../store/conversation-store.ts";
import type { Area, HqCore } from "./area.ts";
import { openTitledChat } from "./titled-chat.ts";

const ASK_FOR_THE_TONE: readonly Step[] = [
  { say: "The draft is nearly there. One thing is yours to decide." },
  {
    tool: {
      name: QUESTION_TOOL,
      input: {
        questions: [
          {
            header: "Tone",
            question: "How should the newsletter sound?",
            options: [
              { label: "Warm", description: "Like a letter to a friend", recommended: true },
              { label: "Brisk", description: "The news and nothing else" },
            ],
          },
        ],
      },
      result: "The questions were shown to the user.",
    },
  },
];

/** A question card waits until the user's next message in its chat. */
export const openQuestions = (core: HqCore): Area => ({
  needsYou: () =>
    core.store.questions().flatMap(({ agentId, message }) => {
      const { conversationId, content, updatedAt } = message;
      const { name } = core.agents.find(agentId) ?? { name: "" };
      return (content.type === "assistant" ? content.events : [])
        .filter((event) => event.type === "tool_use_start" && event.name === QUESTION_TOOL)
        .map(({ id, input }): NeedsYouItem => {
          const toolCallId = String(id);
          return {
            id: `question:${conversationId}:${toolCallId}`,
            kind: "question",
            agentId,
            agentName: name,
            conversationId,
            title: titleOf(name, input),
            createdAt: updatedAt,
            ref: { toolCallId },
          };
        });
    }),
  furnish([, , , pablo]) {
    const chat = openTitledChat(core, pablo.id, "The spring newsletter");
    core.startRun(chat, { text: "Draft the spring newsletter." }, ASK_FOR_THE_TONE);
  },
});

function titleOf(agentName: string, input: unknown): string {
  const count = isRecord(input) && Array.isArray(input.questions) ? input.questions.length : 1;
  return `${agentName} has ${count === 1 ? "a question" : `${count} questions`} for you`;
}
