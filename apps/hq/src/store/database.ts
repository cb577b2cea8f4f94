import { DatabaseSync, type SQLOutputValue } from "node:sqlite";
import { isRecord } from "../../../desktop/src/shared/records.ts";

const SQLITE_BUSY = 5;

/** Everything that grows lives in one database; every change is one transaction. */
export interface Database {
  readonly sql: DatabaseSync;
  transaction<T>(work: () => T): T;
  close(): void;
}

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
    summary TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX IF NOT EXISTS conversations_by_time ON conversations (updated_at DESC, id DESC);
  CREATE INDEX IF NOT EXISTS conversations_by_parent ON conversations (parent_id);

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
    seq INTEGER NOT NULL,
    PRIMARY KEY (conversation_id, id)
  ) WITHOUT ROWID;
`;

/** Another live HQ holds the folder. */
export class FolderInUse extends Error {
  override readonly name = "FolderInUse";
}

export function openDatabase(path: string): Database {
  const sql = new DatabaseSync(path);
  try {
    // The system frees the exclusive lock with the process, however that ends. With a write-ahead
    // log a commit survives that end too; only a power cut could take the last ones.
    sql.exec("PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL;");
    sql.exec("PRAGMA synchronous = NORMAL;");
    sql.exec(SCHEMA);
  } catch (error) {
    sql.close();
    throw isRecord(error) && error.errcode === SQLITE_BUSY ? new FolderInUse(path) : error;
  }
  return {
    sql,
    transaction(work) {
      sql.exec("BEGIN IMMEDIATE");
      try {
        const result = work();
        sql.exec("COMMIT");
        return result;
      } catch (error) {
        sql.exec("ROLLBACK");
        throw error;
      }
    },
    close: () => sql.close(),
  };
}

/** Reads a column that this program wrote as JSON. */
export const fromJson = <T>(column: SQLOutputValue | undefined): T =>
  JSON.parse(String(column)) as T;
