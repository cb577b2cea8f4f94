/*
 * Collects the questions that wait for the user from two places: tool calls in stored messages,
 * and replies that are still running. Both become needs of the same kind, but a card points to its
 * tool call through "ref" while a running reply leaves it empty. Furnishing starts a run that ends
 * on such a card, so a new HQ has one to show.
 */
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import type { Step } from "../agent/steps.ts";
import { QUESTION_TOOL } from "../store/conversation-store.ts";
import type { Area, HqCore, Need } from "./area.ts";
import { openTitledChat } from "./titled-chat.ts";

/**
 * The name of the tool is what counts: askedOnCards finds the card by QUESTION_TOOL, and titleOf
 * counts the entries of its input.
 */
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

export const openQuestions = (core: HqCore): Area => ({
  needsYou: () => [...askedOnCards(core), ...askedInReplies(core)],
  // The agent is picked by position, the fourth of the crew.
  furnish([, , , pablo]) {
    const chat = openTitledChat(core, pablo.id, "The spring newsletter");
    core.startRun(chat, { text: "Draft the spring newsletter." }, ASK_FOR_THE_TONE);
  },
});

/** A question card waits until the user's next message in its chat. */
const askedOnCards = (core: HqCore): Need[] =>
  core.store.questions().flatMap(({ agentId, message }) => {
    const { conversationId, content, updatedAt } = message;
    // An agent that can't be found gives an empty name, and the card stays in the list.
    const { name } = core.agents.find(agentId) ?? { name: "" };
    // Only assistant messages are searched for events. One message can yield several needs, one
    // for each start of the question tool.
    return (content.type === "assistant" ? content.events : [])
      .filter((event) => event.type === "tool_use_start" && event.name === QUESTION_TOOL)
      .map(({ id, input }): Need => {
        // The tool call's id keeps questions of the same chat apart, and "ref" carries it so that
        // the card can be found again.
        const toolCallId = String(id);
        return {
          id: `question:${conversationId}:${toolCallId}`,
          kind: "question",
          agentId,
          conversationId,
          title: titleOf(name, input),
          createdAt: updatedAt,
          ref: { toolCallId },
        };
      });
  });

/** A running reply waits for the answer. A sub-agent's question belongs to its parent's chat. */
const askedInReplies = ({ runner, store, agents }: HqCore): Need[] =>
  runner.openQuestions().flatMap(({ id, conversationId, text, askedAt }) => {
    const chat = store.summary(conversationId);
    const agent = chat && agents.find(chat.agentId);
    // A question whose chat or agent is gone is dropped.
    if (!agent) return [];
    // The id holds the conversation that asked, while conversationId leads to the parent's chat if
    // there is one. Questions of two sub-agents thus stay apart although they open the same chat.
    return {
      id: `question:${conversationId}:${id}`,
      kind: "question",
      agentId: agent.id,
      conversationId: chat.parentConversationId ?? conversationId,
      title: `${agent.name} asks: ${text}`,
      createdAt: askedAt,
      ref: {},
    };
  });

/**
 * Input without a list of questions counts as one. Two entries give "Robin has 2 questions for
 * you", one gives "Robin has a question for you".
 */
function titleOf(agentName: string, input: unknown): string {
  const count = isRecord(input) && Array.isArray(input.questions) ? input.questions.length : 1;
  return `${agentName} has ${count === 1 ? "a question" : `${count} questions`} for you`;
}
