import type { HqConversationSummary } from "../../../desktop/src/shared/conversations.ts";
import { isRecord } from "../../../desktop/src/shared/records.ts";
import type { NeedsYouItem } from "../../../desktop/src/shared/work.ts";
import type { Step } from "../agent/steps.ts";
import type { Area, HqCore } from "./area.ts";
import { openTitledChat } from "./titled-chat.ts";

const QUESTION_TOOL = "ask_user_question";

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
export function openQuestions(core: HqCore): Area {
  const { store } = core;
  // The list is asked for at every change of any chat: only the changed ones are searched again.
  let known = new Map<string, { revision: number; calls: ReturnType<typeof openCalls> }>();

  const openCalls = (conversationId: string) =>
    store
      .messagesSinceUser(conversationId, QUESTION_TOOL)
      .flatMap(({ content, updatedAt }) =>
        (content.type === "assistant" ? content.events : [])
          .filter(({ type, name }) => type === "tool_use_start" && name === QUESTION_TOOL)
          .map(({ id, input }) => ({ toolCallId: String(id), input, askedAt: updatedAt })),
      );

  const itemsOf = ({ id, agentId, agentName }: HqConversationSummary): NeedsYouItem[] =>
    (known.get(id)?.calls ?? []).map(({ toolCallId, input, askedAt }) => ({
      id: `question:${id}:${toolCallId}`,
      kind: "question",
      agentId,
      agentName,
      conversationId: id,
      title: titleOf(agentName, input),
      createdAt: askedAt,
      ref: { toolCallId },
    }));

  return {
    needsYou() {
      const chats = store.unarchived();
      known = new Map(
        chats.map(({ id, revision }) => {
          const before = known.get(id);
          return [id, before?.revision === revision ? before : { revision, calls: openCalls(id) }];
        }),
      );
      return chats.flatMap(itemsOf);
    },
    furnish([, , , pablo]) {
      const chat = openTitledChat(core, pablo.id, "The spring newsletter");
      core.startRun(chat, { text: "Draft the spring newsletter." }, ASK_FOR_THE_TONE);
    },
  };
}

function titleOf(agentName: string, input: unknown): string {
  const count = isRecord(input) && Array.isArray(input.questions) ? input.questions.length : 1;
  return `${agentName} has ${count === 1 ? "a question" : `${count} questions`} for you`;
}
