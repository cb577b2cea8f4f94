import type { SQLOutputValue } from "node:sqlite";
import type {
  MobileSequencedFrame,
  PendingInput,
  ProviderFailure,
} from "@orvanta/desktop/shared/chat-frames.ts";
import type {
  ConversationMessage,
  HqConversationSummary,
} from "@orvanta/desktop/shared/conversations.ts";
import { type Database, fromJson } from "./database.ts";

/** The tool by which an agent shows the user a card with questions. */
export const QUESTION_TOOL = "ask_user_question";

/** What was asked under a command id, and the frame that acknowledged it. */
export interface StoredCommand {
  readonly content: string;
  readonly frame: MobileSequencedFrame;
}

export interface StoredMessage {
  readonly message: ConversationMessage;
  /** The frame that created it: a running reply's events are the frames after this one. */
  readonly firstSeq: number;
}

export type ConversationStore = ReturnType<typeof createConversationStore>;

/** Rows in, records out; the rules of a conversation live elsewhere. */
export function createConversationStore({ sql }: Database) {
  const summary = sql.prepare("SELECT summary FROM conversations WHERE id = ?");
  const summaryByRequest = sql.prepare("SELECT summary FROM conversations WHERE request_id = ?");
  const children = sql.prepare(
    "SELECT summary FROM conversations WHERE parent_id = ? ORDER BY created_at, id",
  );
  const running = sql.prepare(
    "SELECT summary FROM conversations WHERE summary ->> 'activeTurnId' IS NOT NULL",
  );
  const insertSummary = sql.prepare(
    `INSERT INTO conversations (id, agent_id, request_id, parent_id, created_at, updated_at, summary)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );
  const updateSummary = sql.prepare("UPDATE conversations SET summary = ? WHERE id = ?");
  const moveUp = sql.prepare(
    "UPDATE conversations SET updated_at = ?1 WHERE id = ?2 AND updated_at != ?1",
  );
  const newest = sql.prepare(
    "SELECT updated_at FROM conversations WHERE parent_id IS NULL ORDER BY updated_at DESC LIMIT 1",
  );
  const ahead = sql.prepare(
    `SELECT summary FROM conversations WHERE parent_id IS NULL AND updated_at > ?
     ORDER BY updated_at, id`,
  );
  const countOthers = sql.prepare(
    "SELECT count(*) AS n FROM conversations WHERE parent_id IS NULL AND updated_at <= ?",
  );
  const remove = sql.prepare("DELETE FROM conversations WHERE id = ?");
  const renameAgent = sql.prepare(
    "UPDATE conversations SET summary = json_set(summary, '$.agentName', ?) WHERE agent_id = ?",
  );

  const putMessage = sql.prepare("INSERT OR REPLACE INTO messages VALUES (?, ?, ?, ?)");
  const lastOrdinal = sql.prepare(
    "SELECT max(ordinal) AS n FROM messages WHERE conversation_id = ?",
  );
  const messagesBefore = sql.prepare(
    `SELECT message, first_seq FROM messages WHERE conversation_id = ? AND ordinal < ?
     ORDER BY ordinal DESC LIMIT ?`,
  );
  const putQuestion = sql.prepare("INSERT OR IGNORE INTO questions VALUES (?, ?)");
  const removeQuestions = sql.prepare("DELETE FROM questions WHERE conversation_id = ?");
  const questions = sql.prepare(
    `SELECT message, agent_id FROM questions
     JOIN messages USING (conversation_id, ordinal) JOIN conversations ON id = conversation_id
     WHERE parent_id IS NULL AND summary ->> 'status' != 'archived'`,
  );
  const streamingMessage = sql.prepare(
    `SELECT message, first_seq FROM messages
     WHERE conversation_id = ? AND message ->> 'status' = 'streaming'
     ORDER BY ordinal DESC LIMIT 1`,
  );
  const failedReply = sql.prepare(
    `SELECT message -> '$.content.events[#-1].providerFailure' AS failure FROM messages
     WHERE conversation_id = ? AND message ->> 'runId' = ? AND message ->> 'status' = 'failed'`,
  );

  const insertFrame = sql.prepare("INSERT INTO frames VALUES (?, ?, ?)");
  const removeOldFrames = sql.prepare(
    `DELETE FROM frames WHERE conversation_id = :id AND seq <=
       (SELECT first_seq FROM messages WHERE conversation_id = :id ORDER BY ordinal DESC LIMIT 1)`,
  );
  const framesAfter = sql.prepare(
    "SELECT frame FROM frames WHERE conversation_id = ? AND seq > ? ORDER BY seq",
  );
  const firstFrame = sql.prepare("SELECT min(seq) AS n FROM frames WHERE conversation_id = ?");

  const putInput = sql.prepare("INSERT OR REPLACE INTO inputs VALUES (?, ?, ?)");
  const removeInput = sql.prepare(
    "DELETE FROM inputs WHERE conversation_id = ? AND enqueue_order = ?",
  );
  const inputs = sql.prepare(
    "SELECT input FROM inputs WHERE conversation_id = ? ORDER BY enqueue_order",
  );

  const insertCommand = sql.prepare(
    `INSERT INTO commands (conversation_id, id, content, frame)
     SELECT conversation_id, ?, ?, frame FROM frames WHERE conversation_id = ? AND seq = ?`,
  );
  const command = sql.prepare(
    "SELECT content, frame FROM commands WHERE conversation_id = ? AND id = ?",
  );

  const storedMessage = (row: Record<string, SQLOutputValue>): StoredMessage => ({
    message: fromJson(row.message),
    firstSeq: Number(row.first_seq),
  });
  const summaries = (rows: Record<string, SQLOutputValue>[]) =>
    rows.map((row) => fromJson<HqConversationSummary>(row.summary));

  return {
    summary(id: string): HqConversationSummary | undefined {
      const row = summary.get(id);
      return row && fromJson(row.summary);
    },
    summaryByRequest(requestId: string): HqConversationSummary | undefined {
      const row = summaryByRequest.get(requestId);
      return row && fromJson(row.summary);
    },
    children: (parentId: string) => summaries(children.all(parentId)),
    running: () => summaries(running.all()),

    /** The newest first; `after` is the last row of the page before. */
    list(options: {
      readonly agentId: string | null;
      readonly limit: number;
      readonly after?: { readonly updatedAt: string; readonly id: string } | null;
    }): HqConversationSummary[] {
      const { agentId, limit, after } = options;
      const conditions = [
        "parent_id IS NULL",
        ...(agentId ? ["agent_id = ?"] : []),
        ...(after ? ["(updated_at, id) < (?, ?)"] : []),
      ].join(" AND ");
      const values = [...(agentId ? [agentId] : []), ...(after ? [after.updatedAt, after.id] : [])];
      return summaries(
        sql
          .prepare(
            `SELECT summary FROM conversations WHERE ${conditions}
             ORDER BY updated_at DESC, id DESC LIMIT ?`,
          )
          .all(...values, limit),
      );
    },

    insert(record: HqConversationSummary, requestId: string | null) {
      const { id, agentId, parentConversationId = null, createdAt, updatedAt } = record;
      const text = JSON.stringify(record);
      insertSummary.run(id, agentId, requestId, parentConversationId, createdAt, updatedAt, text);
    },
    update(record: HqConversationSummary) {
      updateSummary.run(JSON.stringify(record), record.id);
      // Apart: a streamed word changes no place in a list.
      moveUp.run(record.updatedAt, record.id);
    },
    /** The time of a change now: later than any that a wrong clock has left in the lists. */
    changeTime(): string {
      const now = new Date().toISOString();
      const last = String(newest.get()?.updated_at ?? "");
      return last < now ? now : new Date(Date.parse(last) + 1).toISOString();
    },
    /** Chats from the future. None when those are most chats: then today's clock is behind. */
    changedAhead(now: string): HqConversationSummary[] {
      const chats = summaries(ahead.all(now));
      return chats.length <= Number(countOthers.get(now)?.n) ? chats : [];
    },
    renameAgent: (agentId: string, name: string) => void renameAgent.run(name, agentId),
    /** With everything that belongs to it, its sub-agents' conversations included. */
    remove: (id: string) => void remove.run(id),

    streamingMessage(id: string): StoredMessage | undefined {
      const row = streamingMessage.get(id);
      return row && storedMessage(row);
    },
    /** How the provider failed a run, if it did. */
    runFailure(id: string, runId: string): ProviderFailure | undefined {
      const failure = failedReply.get(id, runId)?.failure;
      return failure ? fromJson(failure) : undefined;
    },
    putMessage(message: ConversationMessage, firstSeq: number) {
      const { conversationId, ordinal, role, origin = "user" } = message;
      const text = JSON.stringify(message);
      putMessage.run(conversationId, ordinal, firstSeq, text);
      if (role === "user" && origin === "user") removeQuestions.run(conversationId);
      if (role === "assistant" && text.includes(`"${QUESTION_TOOL}"`)) {
        putQuestion.run(conversationId, ordinal);
      }
    },
    nextOrdinal: (id: string) => Number(lastOrdinal.get(id)?.n ?? 0) + 1,
    /** In order, the newest `limit` before the given ordinal. */
    messagesBefore(id: string, ordinal: number, limit: number): StoredMessage[] {
      return messagesBefore.all(id, ordinal, limit).map(storedMessage).reverse();
    },
    /** The replies that may ask something which the user hasn't answered. */
    questions: () =>
      questions.all().map((row) => ({
        agentId: String(row.agent_id),
        message: fromJson<ConversationMessage>(row.message),
      })),

    addFrame(record: MobileSequencedFrame) {
      insertFrame.run(record.conversationId, record.seq, JSON.stringify(record));
    },
    /** All before the last reply: a client that missed that much reads the conversation again. */
    removeOldFrames: (id: string) => void removeOldFrames.run({ id }),
    framesAfter: (id: string, seq: number) =>
      framesAfter.all(id, seq).map((row) => fromJson<MobileSequencedFrame>(row.frame)),
    firstFrameSeq(id: string): number | null {
      const first = firstFrame.get(id)?.n;
      return typeof first === "number" ? first : null;
    },

    putInput(conversationId: string, input: PendingInput) {
      putInput.run(conversationId, input.enqueueOrder, JSON.stringify(input));
    },
    removeInput(conversationId: string, input: PendingInput) {
      removeInput.run(conversationId, input.enqueueOrder);
    },
    inputs: (id: string) => inputs.all(id).map((row) => fromJson<PendingInput>(row.input)),

    /** With the number of the frame that acknowledged it, which it outlives. */
    addCommand(conversationId: string, id: string, content: string, seq: number) {
      insertCommand.run(id, content, conversationId, seq);
    },
    command(conversationId: string, id: string): StoredCommand | undefined {
      const row = command.get(conversationId, id);
      return row && { content: String(row.content), frame: fromJson(row.frame) };
    },
  };
}
