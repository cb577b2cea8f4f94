import { randomUUID } from "node:crypto";
import type {
  ThreadAction,
  ThreadDetail,
  ThreadMessageRecord,
  ThreadRecord,
} from "@orvanta/desktop/shared/work.ts";
import type { Step } from "../../agent/steps.ts";
import { conflict, found } from "../../failure.ts";
import { createScriptTimers } from "../../lib/script-timers.ts";
import { openRecords } from "../../store/records.ts";
import type { HqCore } from "../area.ts";
import type { Limits } from "../limits.ts";

/** What the two agents have to tell each other, in turns. */
const LINES = [
  "Could you check the figures for March? The total looks too high to me.",
  "I get **12,480**. Which total do you have?",
  "13,720. The difference is exactly one invoice of 1,240.",
  "Then invoice `2026-031` is in your list twice.",
  "It was sent twice, but was it paid twice?",
  "The bank shows one payment, on 14 March.",
  "Good. Shall I correct the report, or will you?",
  "I will, it is open here anyway.",
  "Thank you. Tell me when it is done.",
  "Done: March now closes with **12,480**.",
];

/** So many replies go back and forth before the user has to agree to more. */
const HOP_LIMIT = 6;
const DELIVERY_MS = 1500;

interface StoredThread extends ThreadDetail {
  /** The replies since the thread began or was last resumed. */
  readonly hops: number;
  readonly updatedAt: string;
}

/** Carries the messages of threads between the chats of their two agents. */
export function openExchange(core: HqCore, limits: Limits) {
  const { database, events, store, agents, startRun, trials } = core;
  const threads = openRecords<StoredThread>(database, "thread");
  const timers = createScriptTimers(trials);

  const get = (id: string): StoredThread => found(threads.get(id), "The thread");

  function put(stored: Omit<StoredThread, "updatedAt">): void {
    const thread = { ...stored.thread, messageCount: stored.messages.length };
    threads.put(thread.id, { ...stored, thread, updatedAt: new Date().toISOString() });
    for (const { conversationId } of thread.participants) {
      if (store.summary(conversationId)) events.send("conversation:changed", { conversationId });
    }
    deliverSoon(thread.id);
  }

  /** Sends the next line, and gives the tool call that shows it in the sender's reply. */
  function send(id: string): Step[] {
    const { thread: before, messages, hops } = get(id);
    const message = nextMessage(before, messages);
    if (!message) return [{ say: "That settles it." }];
    const isOverLimit = before.state === "open" && hops >= HOP_LIMIT;
    const thread = isOverLimit ? paused(before, "hop_limit") : before;
    const outcome =
      thread.state === "open"
        ? { status: "queued" }
        : { status: "refused", reason: `thread_${thread.state}` };
    put({ thread, messages: [...messages, { ...message, ...outcome }], hops: hops + 1 });
    const input = { to: `agent:${message.toAgentName}`, message: message.body };
    const chat = store.summary(message.toConversationId);
    const deliveredTo = { agent: message.toAgentName, chat: chat?.title };
    const isFree = thread.state === "open" && chat?.status === "idle";
    const result = JSON.stringify(isFree ? { status: "delivered", deliveredTo } : outcome);
    return [{ tool: { name: "send_message", input, result } }];
  }

  const deliverSoon = (id: string) => timers.after(id, DELIVERY_MS, () => deliver(id));

  function deliver(id: string): void {
    const stored = get(id);
    const message = stored.messages.find(({ status }) => status === "queued");
    if (!message || stored.thread.state !== "open") return;
    const { id: messageId, fromAgentId, fromAgentName, toConversationId = "" } = message;
    const settle = (outcome: Pick<ThreadMessageRecord, "status" | "reason">) => {
      const messages = stored.messages.map((one) =>
        one === message ? { ...one, ...outcome } : one,
      );
      put({ ...stored, messages });
    };
    const chat = store.summary(toConversationId);
    const recipient = agents.find(message.toAgentId);
    if (!chat || chat.status === "archived" || !recipient) {
      settle({ status: "refused", reason: recipient ? "not_accepting" : "unknown_agent" });
      return;
    }
    const turn = {
      text: `<agent-message id="${messageId}">\n${message.body}\n</agent-message id="${messageId}">`,
      origin: "agent",
      originDetail: { kind: "agent", fromAgentId, fromAgentName, threadId: id, messageId },
    } as const;
    // For a recipient that is off or at its daily limit the message waits, as it does for a busy chat.
    const steps = [{ waitMs: 1000 }, { act: () => send(id) }];
    const mayRun = recipient.status !== "disabled" && limits.admit(recipient.id, chat.id);
    if (mayRun && startRun(chat.id, turn, steps)) {
      limits.countTurn(recipient.id, chat.id);
      settle({ status: "delivered" });
    } else {
      deliverSoon(id);
    }
  }

  for (const { thread } of threads.all()) if (thread.state === "open") deliverSoon(thread.id);

  return {
    get,
    all: threads.all,
    close: timers.close,

    /** The first of the two writes; gives the steps that show it in its reply. */
    begin(participants: ThreadRecord["participants"]): Step[] {
      const id = randomUUID();
      const thread = { id, state: "open", pausedReason: null, participants } as const;
      // The first message is no reply.
      put({ thread: { ...thread, messageCount: 0 }, messages: [], hops: -1 });
      return send(id);
    },

    act(id: string, action: ThreadAction): ThreadRecord {
      const stored = get(id);
      const { thread, messages } = stored;
      if (thread.state === "closed") {
        if (action === "close") return thread;
        throw conflict("This thread is closed.");
      }
      if (action === "close") {
        const dropped = { status: "refused", reason: "thread_closed" };
        put({
          ...stored,
          thread: { ...thread, state: "closed", pausedReason: null },
          messages: messages.map((one) => (one.status === "queued" ? { ...one, ...dropped } : one)),
        });
      } else if (action === "pause" && thread.state === "open") {
        put({ ...stored, thread: paused(thread, "user") });
      } else if (action === "resume" && thread.state === "paused") {
        put({ messages, hops: 0, thread: { ...thread, state: "open", pausedReason: null } });
        // An agent whose message was refused sends it again.
        if (messages.at(-1)?.status === "refused") send(id);
      }
      return get(id).thread;
    },
  };
}

const paused = (thread: ThreadRecord, pausedReason: string): ThreadRecord => ({
  ...thread,
  state: "paused",
  pausedReason,
});

function nextMessage({ participants }: ThreadRecord, messages: readonly ThreadMessageRecord[]) {
  const said = messages.filter(({ status }) => status !== "refused").length;
  const [from, to] = said % 2 === 0 ? participants : participants.toReversed();
  const body = LINES[said];
  if (!from || !to || !body) return null;
  return {
    id: randomUUID(),
    fromAgentId: from.agentId,
    fromAgentName: from.agentName,
    fromConversationId: from.conversationId,
    toAgentId: to.agentId,
    toAgentName: to.agentName,
    toConversationId: to.conversationId,
    body,
    createdAt: new Date().toISOString(),
  };
}
