import { closeSync, openSync, readSync } from "node:fs";
import { DatabaseSync, type SQLOutputValue } from "node:sqlite";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { isDiskFull } from "../failure.ts";
import { assertNotNewer, recordVersion } from "./database-version.ts";
import { nextLink } from "./log-link.ts";
import { createOwnFiles } from "./own-files.ts";

const SQLITE_BUSY = 5;

/** Everything that grows lives in one database; every change is one transaction. */
export interface Database {
  readonly sql: Pick<DatabaseSync, "prepare" | "isTransaction">;
  transaction<T>(work: () => T): T;
  /** What was deleted can't be read in any file from now on. */
  forgetDeleted(): void;
  close(): void;
}

const LONGEST_LOG_BYTES = 4 * 1024 * 1024;
const IDLE_MS = 2000;
const START_BYTES = 160;
/** Whoever started the HQ doesn't wait for more. */
const MOST_BYTES_CLEANED = 1e9;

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
 * None covers the conversations of sub-agents together with the others: the database would take it
 * for a list, and sort all that there ever were.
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

/** Another live HQ holds the folder. */
export class FolderInUse extends Error {
  override readonly name = "FolderInUse";
}

export const isBusy = (error: unknown): boolean => isRecord(error) && error.errcode === SQLITE_BUSY;

export function openDatabase(path: string, files = createOwnFiles()): Database {
  const sql = new DatabaseSync(path);
  const log = `${path}-wal`;

  const applicationId = () => sql.prepare("PRAGMA application_id").get()?.application_id;
  const link = (needsLog: boolean) =>
    sql.exec(`PRAGMA application_id = ${nextLink(Number(applicationId()), needsLog)}`);
  /** Writes the log into the database; whoever copies the file then knows whether that is all. */
  const merge = (logGoesOn: boolean) => {
    link(logGoesOn);
    sql.exec("PRAGMA wal_checkpoint(TRUNCATE)");
    if (logGoesOn) link(true);
  };

  try {
    // The system frees the exclusive lock with the process, however that ends. With a write-ahead
    // log a commit survives that end too; only a power cut could take the last ones.
    sql.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL;");
    sql.exec("PRAGMA synchronous = NORMAL; PRAGMA wal_autocheckpoint = 0;");
    sql.exec("PRAGMA secure_delete = ON;");
    assertNotNewer(sql);
    sql.exec(SCHEMA);
    const isOlder = sql.prepare("SELECT 1 FROM pragma_table_info('commands') WHERE name = 'seq'");
    if (isOlder.get()) sql.exec(UPGRADE);
    sql.exec(INDEXES);
    recordVersion(sql);
    if (applicationId() === 0 && files.wrote(path) < MOST_BYTES_CLEANED) removeTraces(sql);
    merge(false);
  } catch (error) {
    sql.close();
    throw isBusy(error) ? new FolderInUse(path) : error;
  }

  let hasLog = false;
  let logBytes = 0;
  const noteWrite = () => {
    files.wrote(path);
    logBytes = files.wrote(log);
  };
  const starts = [path, log].map((file) => ({ file, start: openStart(file) }));
  const holdFiles = () => {
    for (const { file, start } of starts) files.hold(file, start.read);
  };
  holdFiles();

  const tidy = (logGoesOn: boolean) => {
    files.check();
    try {
      merge(logGoesOn);
      hasLog = logGoesOn;
    } finally {
      noteWrite();
      holdFiles();
    }
  };
  const rest = () => {
    try {
      tidy(false);
    } catch (error) {
      // The log keeps what doesn't fit into the database yet.
      if (!isDiskFull(error)) throw error;
    }
  };
  const resting = setTimeout(rest, IDLE_MS).unref();

  /** Nobody hears of a change before this has seen that it went into the files that lie here. */
  const write = <T>(work: () => T): T => {
    if (!hasLog || logBytes > LONGEST_LOG_BYTES) tidy(true);
    else files.check();
    try {
      return work();
    } finally {
      noteWrite();
      resting.refresh();
    }
  };

  return {
    sql: {
      get isTransaction() {
        return sql.isTransaction;
      },
      prepare(text) {
        const statement = sql.prepare(text);
        const { run } = statement;
        statement.run = (...values: unknown[]) => {
          const work = () => Reflect.apply(run, statement, values);
          return sql.isTransaction ? work() : write(work);
        };
        return statement;
      },
    },
    transaction: (work) =>
      write(() => {
        sql.exec("BEGIN IMMEDIATE");
        try {
          const result = work();
          sql.exec("COMMIT");
          return result;
        } catch (error) {
          // A full disk has ended it already.
          if (sql.isTransaction) sql.exec("ROLLBACK");
          throw error;
        }
      }),
    forgetDeleted: rest,
    close() {
      clearTimeout(resting);
      rest();
      sql.close();
      for (const { start } of starts) start.close();
    },
  };
}

/**
 * Both files tell by their first bytes which state they hold. They stay open: with any that is closed,
 * the system would free the lock.
 */
function openStart(path: string) {
  const file = openSync(path, "r");
  const start = Buffer.alloc(START_BYTES);
  return {
    read: () => start.toString("latin1", 0, readSync(file, start, 0, START_BYTES, 0)),
    close: () => closeSync(file),
  };
}

/** Older versions left what was deleted in the file's free space. */
function removeTraces(sql: DatabaseSync): void {
  try {
    sql.exec("VACUUM");
  } catch (error) {
    // It needs as much room again.
    if (!isDiskFull(error)) throw error;
  }
}

/** Reads a column that this program wrote as JSON. */
export const fromJson = <T>(column: SQLOutputValue | undefined): T =>
  JSON.parse(String(column)) as T;
