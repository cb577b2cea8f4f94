import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { MobileAgentEvent } from "@orvanta/desktop/shared/chat-frames.ts";
import type { ConversationMessage } from "@orvanta/desktop/shared/conversations.ts";
import { longText, paragraph } from "../agent/prose.ts";
import { newConversation } from "../chat/conversations.ts";
import { createAgentStore } from "../store/agent-store.ts";
import { createConversationStore, QUESTION_TOOL } from "../store/conversation-store.ts";
import { openDatabase } from "../store/database.ts";

export interface SeedOptions {
  readonly dataDir: string;
  readonly agents: number;
  readonly conversations: number;
  /** In all conversations together, half of them questions and half replies. */
  readonly messages: number;
  /** So many of the newest conversations wait for an answer of the user. */
  readonly questions?: number;
}

const NAMES = ["Robin", "Sam", "Kim", "Noa", "Mika", "Toni", "Luca", "Jona", "Charlie", "Alex"];

const QUESTIONS = [
  "Can you compare the three offers from last week?",
  "Why does the total in March look so high?",
  "Please write a short reminder to the landlord.",
  "Which train should I take on Friday?",
  "Tidy up the notes in the projects folder.",
  "What is still open for the logo?",
  "The tests have been failing since this morning. Can you take a look?",
  "Summarise the long mail from the supplier.",
];

const TURN_MINUTES = 7;

const QUESTION_CARD: readonly MobileAgentEvent[] = [
  {
    type: "tool_use_start",
    id: "call-question",
    name: QUESTION_TOOL,
    input: {
      questions: [
        {
          header: "Length",
          question: "How long may it be?",
          options: [{ label: "One page" }, { label: "As long as it takes" }],
        },
      ],
    },
  },
  {
    type: "tool_result",
    id: "call-question",
    name: QUESTION_TOOL,
    content: "The questions were shown to the user.",
    isError: false,
  },
];

/** Fills an HQ's folder with conversations that look like real ones. The HQ must not run. */
export function seedFolder(options: SeedOptions): void {
  const { dataDir, agents, conversations, messages, questions = 0 } = options;
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const database = openDatabase(join(dataDir, "hq.db"));
  const store = createConversationStore(database);
  const agentStore = createAgentStore(dataDir, () => undefined);
  for (let at = agentStore.list().length; at < agents; at += 1) {
    const round = Math.floor(at / NAMES.length);
    agentStore.create(`${NAMES[at % NAMES.length]}${round > 0 ? ` ${round + 1}` : ""}`, {});
  }

  const everyone = agentStore.list();
  const turnsOf = (at: number) =>
    Math.floor((messages * (at + 1)) / conversations / 2) -
    Math.floor((messages * at) / conversations / 2);

  database.transaction(() => {
    for (let at = 0; at < conversations; at += 1) {
      const agent = everyone[at % everyone.length];
      if (!agent) return;
      const turns = turnsOf(at);
      const ended = Date.now() - at * 45 * 60_000;
      const timeOf = (turn: number) =>
        new Date(ended - (turns - turn) * TURN_MINUTES * 60_000).toISOString();
      const fresh = newConversation(agent);
      store.insert(
        {
          ...fresh,
          title: titleOf(at),
          revision: turns * 2 + 1,
          // Their frames are gone; a client reads such a conversation anew.
          lastSeq: turns * 40,
          lastMessagePreview: turns > 0 ? paragraph(turns - 1 + at, 1) : null,
          createdAt: timeOf(0),
          updatedAt: timeOf(turns),
        },
        null,
      );
      for (let turn = 0; turn < turns; turn += 1) {
        const asks = at < questions && turn === turns - 1;
        for (const message of turnMessages(fresh.id, turn, at, timeOf(turn), asks)) {
          store.putMessage(message, 0);
        }
      }
    }
  });
  database.close();
}

const questionOf = (number: number): string => QUESTIONS[number % QUESTIONS.length] ?? "";

const titleOf = (at: number): string =>
  `${questionOf(at).replace(/[.?]$/, "").split(" ").slice(0, 6).join(" ")} (${at + 1})`;

function turnMessages(
  conversationId: string,
  turn: number,
  seed: number,
  time: string,
  asks: boolean,
): ConversationMessage[] {
  const runId = randomUUID();
  const common = {
    conversationId,
    runId,
    turnId: runId,
    segmentIndex: 0,
    status: "completed",
  } as const;
  const times = { createdAt: time, updatedAt: time };
  return [
    {
      ...common,
      ...times,
      id: randomUUID(),
      ordinal: turn * 2 + 1,
      role: "user",
      deliveryKind: "normal",
      content: { type: "user", text: questionOf(turn + seed) },
    },
    {
      ...common,
      ...times,
      id: randomUUID(),
      ordinal: turn * 2 + 2,
      role: "assistant",
      content: {
        type: "assistant",
        events: [...(asks ? QUESTION_CARD : []), ...replyOf(turn + seed)],
      },
    },
  ];
}

/** Mostly a few sentences; now and then a tool call before them, or a long text with code. */
function replyOf(number: number): MobileAgentEvent[] {
  const text = number % 9 === 4 ? longText(260) : paragraph(number, 2 + (number % 4));
  const usage = { inputTokens: 1500 + (number % 900), outputTokens: Math.ceil(text.length / 4) };
  const id = `call-${number}`;
  const search: MobileAgentEvent[] = [
    { type: "thinking_delta", text: "I should look at the files before I answer." },
    { type: "tool_use_start", id, name: "grep", input: { pattern: "total", path: "notes" } },
    {
      type: "tool_result",
      id,
      name: "grep",
      content: "notes/march.md:4:total 1,204.50\nnotes/april.md:4:total 988.10",
      isError: false,
    },
  ];
  return [
    ...(number % 5 === 2 ? search : []),
    { type: "text_delta", text },
    { type: "response", content: text, usage },
  ];
}
