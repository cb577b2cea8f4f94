import { statSync } from "node:fs";
import { DatabaseSync, type SQLOutputValue } from "node:sqlite";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { isDiskFull } from "../failure.ts";
import { assertNotNewer, recordVersion } from "./database-version.ts";
import { type OwnFile, openOwnFile } from "./own-file.ts";
import { closeWithoutLog, hasForeignLog, nameInFile, nextName } from "./own-log.ts";

const SQLITE_BUSY = 5;

/** Everything that grows lives in one database; every change is one transaction. */
export interface Database {
  readonly sql: Pick<DatabaseSync, "prepare" | "isTransaction">;
  transaction<T>(work: () => T): T;
  /** Writes the log into the database's own file, which then is a whole backup. */
  tidy(): void;
  /** The next tidying leaves nothing in any file of what was deleted by now. */
  forgetDeleted(): void;
  close(): void;
}

/** More would hold up the HQ for seconds. */
const MOST_BYTES_CLEANED = 200e6;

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

/** Ends the HQ: nothing that it wrote from now on would last. */
export type OnLost = (path: string) => never;

export const failLost: OnLost = (path) => {
  throw new Error(`${path} was replaced`);
};

export function openDatabase(path: string, onLost = failLost): Database {
  const data = openOwnFile(path);
  const sql = new DatabaseSync(path);
  // The system frees the exclusive lock with the process, however that ends. With a write-ahead log a
  // commit survives that end too; only a power cut could take the last ones.
  const lock = () => sql.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL;");
  try {
    lock();
    if (hasForeignLog(sql, data.file)) {
      closeWithoutLog(sql, path);
      sql.open();
      lock();
    }
    sql.exec("PRAGMA synchronous = NORMAL; PRAGMA wal_autocheckpoint = 0;");
    sql.exec("PRAGMA secure_delete = ON;");
    assertNotNewer(sql);
    sql.exec(SCHEMA);
    const isOlder = sql.prepare("SELECT 1 FROM pragma_table_info('commands') WHERE name = 'seq'");
    if (isOlder.get()) sql.exec(UPGRADE);
    sql.exec(INDEXES);
    recordVersion(sql);
    return keepDatabase(sql, data, path, onLost);
  } catch (error) {
    sql.close();
    data.close();
    const isBusy = isRecord(error) && error.errcode === SQLITE_BUSY;
    throw isBusy ? new FolderInUse(path) : error;
  }
}

/**
 * People put backups back while the HQ runs. It would write on into files that have lost their place,
 * or spoil the new ones, so it looks at them before and after each change.
 */
function keepDatabase(sql: DatabaseSync, data: OwnFile, path: string, onLost: OnLost): Database {
  const log = openOwnFile(`${path}-wal`);
  const isOwn = () => data.isOwn() && log.isOwn();
  const assertOwn = () => {
    if (!isOwn()) onLost(path);
  };

  let isMerged = false;
  const giveName = () => sql.exec(`PRAGMA application_id = ${nextName(nameInFile(data.file))}`);
  const merge = () => {
    whereItFits(() => {
      giveName();
      sql.exec("PRAGMA wal_checkpoint(TRUNCATE)");
      giveName();
      isMerged = true;
    });
    data.note();
    log.note();
  };
  // An older version left all that was ever deleted.
  let hasDeleted = nameInFile(data.file) === 0;
  const tidy = () => {
    // Texts that the database has moved leave copies in its pages, which "secure_delete" doesn't know.
    if (hasDeleted && statSync(path).size < MOST_BYTES_CLEANED) {
      whereItFits(() => sql.exec("VACUUM"));
    }
    hasDeleted = false;
    merge();
  };
  tidy();

  const transaction = <T>(work: () => T): T => {
    if (sql.isTransaction) return work();
    assertOwn();
    isMerged = false;
    sql.exec("BEGIN IMMEDIATE");
    try {
      const result = work();
      sql.exec("COMMIT");
      return result;
    } catch (error) {
      // A full disk has ended it already.
      if (sql.isTransaction) sql.exec("ROLLBACK");
      throw error;
    } finally {
      log.note();
      assertOwn();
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
        statement.run = (...values: unknown[]) =>
          transaction(() => Reflect.apply(run, statement, values));
        return statement;
      },
    },
    transaction,
    tidy() {
      assertOwn();
      if (!isMerged) tidy();
    },
    forgetDeleted() {
      hasDeleted = true;
    },
    close() {
      // Closing it merges the log, which would spoil another's database.
      if (!isOwn()) return;
      tidy();
      sql.close();
      data.close();
      log.close();
    },
  };
}

/** On a full disk the log keeps what can't go into the database yet. */
function whereItFits(work: () => void): void {
  try {
    work();
  } catch (error) {
    if (!isDiskFull(error)) throw error;
  }
}

/** Reads a column that this program wrote as JSON. */
export const fromJson = <T>(column: SQLOutputValue | undefined): T =>
  JSON.parse(String(column)) as T;
