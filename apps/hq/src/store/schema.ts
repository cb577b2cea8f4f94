import type { DatabaseSync } from "node:sqlite";
import manifest from "../../package.json" with { type: "json" };

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS settings (name TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS credentials (name TEXT PRIMARY KEY, record TEXT NOT NULL);

  CREATE TABLE IF NOT EXISTS records (
    kind TEXT NOT NULL,
    key TEXT NOT NULL,
    record TEXT NOT NULL,
    UNIQUE (kind, key)
  );

  CREATE TABLE IF NOT EXISTS conversations (
    id TEXT PRIMARY KEY,
    agent_id TEXT NOT NULL,
    request_id TEXT UNIQUE,
    parent_id TEXT REFERENCES conversations ON DELETE CASCADE,
    updated_at TEXT NOT NULL,
    summary TEXT NOT NULL,
    created_at TEXT NOT NULL DEFAULT ''
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS messages (
    conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
    ordinal INTEGER NOT NULL,
    first_seq INTEGER NOT NULL,
    message TEXT NOT NULL,
    PRIMARY KEY (conversation_id, ordinal)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS frames (
    conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
    seq INTEGER NOT NULL,
    frame TEXT NOT NULL,
    PRIMARY KEY (conversation_id, seq)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS inputs (
    conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
    enqueue_order INTEGER NOT NULL,
    input TEXT NOT NULL,
    PRIMARY KEY (conversation_id, enqueue_order)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS commands (
    conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
    id TEXT NOT NULL,
    content TEXT NOT NULL,
    frame TEXT NOT NULL DEFAULT '',
    PRIMARY KEY (conversation_id, id)
  ) WITHOUT ROWID;

  CREATE TABLE IF NOT EXISTS questions (
    conversation_id TEXT NOT NULL REFERENCES conversations ON DELETE CASCADE,
    ordinal INTEGER NOT NULL,
    PRIMARY KEY (conversation_id, ordinal)
  ) WITHOUT ROWID;
`;

/**
 * No index covers the conversations of sub-agents together with the others: the database would use
 * it for a list, and sort all that there ever were.
 */
const INDEXES = `
  CREATE INDEX IF NOT EXISTS listed_conversations ON conversations (updated_at DESC, id DESC)
    WHERE parent_id IS NULL;
  CREATE INDEX IF NOT EXISTS listed_by_agent ON conversations (agent_id, updated_at DESC, id DESC)
    WHERE parent_id IS NULL;
  CREATE INDEX IF NOT EXISTS listed_by_age ON conversations (agent_id, created_at, id)
    WHERE parent_id IS NULL;
  CREATE INDEX IF NOT EXISTS conversations_of_parent ON conversations (parent_id)
    WHERE parent_id IS NOT NULL;
`;

/** Older folders kept every frame for ever, and looked for open questions in all chats. */
const UPGRADE = `
  BEGIN;
  DROP INDEX conversations_by_time;
  DROP INDEX conversations_by_parent;
  ALTER TABLE conversations ADD COLUMN created_at TEXT NOT NULL DEFAULT '';
  UPDATE conversations SET created_at = summary ->> 'createdAt';
  ALTER TABLE commands ADD COLUMN frame TEXT NOT NULL DEFAULT '';
  UPDATE commands SET frame = coalesce(
    (SELECT frame FROM frames WHERE conversation_id = commands.conversation_id AND seq = commands.seq),
    '');
  ALTER TABLE commands DROP COLUMN seq;
  DELETE FROM frames WHERE conversation_id IN
    (SELECT id FROM conversations WHERE summary ->> 'activeTurnId' IS NULL);
  INSERT INTO questions SELECT conversation_id, ordinal FROM messages AS asked
    WHERE instr(message, '"ask_user_question"') AND message ->> 'role' = 'assistant'
      AND NOT EXISTS (
        SELECT 1 FROM messages WHERE conversation_id = asked.conversation_id
          AND ordinal > asked.ordinal AND message ->> 'role' = 'user'
          AND coalesce(message ->> 'origin', 'user') = 'user');
  COMMIT;
`;

/**
 * A change that an older HQ would misread or spoil raises the HQ's minor version. That keeps the older
 * one out, and lets the newer one run on where somebody goes back to an older application.
 */
const [major = 0, minor = 0] = manifest.version.split(".").map(Number);
const DATABASE_VERSION = major * 1000 + minor;

/** Gives a new or older database the form that this version works with. */
export function bringUpToDate(sql: DatabaseSync): void {
  const version = Number(sql.prepare("PRAGMA user_version").get()?.user_version);
  if (version > DATABASE_VERSION) {
    throw new Error("A newer version of the HQ has used this folder.");
  }
  sql.exec(SCHEMA);
  const isOlder = sql.prepare("SELECT 1 FROM pragma_table_info('commands') WHERE name = 'seq'");
  if (isOlder.get()) sql.exec(UPGRADE);
  sql.exec(INDEXES);
  // A write that isn't needed would fail on a full disk.
  if (version !== DATABASE_VERSION) sql.exec(`PRAGMA user_version = ${DATABASE_VERSION}`);
}
