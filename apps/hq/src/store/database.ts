import { DatabaseSync, type SQLOutputValue } from "node:sqlite";
import { isRecord } from "@orvanta/desktop/shared/records.ts";
import { isDiskFull } from "../failure.ts";
import { failLost, type OnLost, type OwnFile, openOwnFile } from "./own-file.ts";
import { closeWithoutLog, hasForeignLog, nameInFile, nextName } from "./own-log.ts";
import { bringUpToDate } from "./schema.ts";

const SQLITE_BUSY = 5;

/** Everything that grows lives in one database; every change is one transaction. */
export interface Database {
  readonly sql: Pick<DatabaseSync, "prepare" | "isTransaction">;
  transaction<T>(work: () => T): T;
  /** Writes the log into the database's own file, which then is a whole backup. */
  tidy(): void;
  close(): void;
}

/** More would hold up a start for too long. */
const MOST_PAGES_WRITTEN_ANEW = 50_000;

/** Another live HQ holds the folder. */
export class FolderInUse extends Error {
  override readonly name = "FolderInUse";
}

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
    bringUpToDate(sql);
    return keepDatabase(sql, data, path, onLost);
  } catch (error) {
    sql.close();
    data.close();
    const isBusy = isRecord(error) && error.errcode === SQLITE_BUSY;
    throw isBusy ? new FolderInUse(path) : error;
  }
}

/**
 * People put backups back while the HQ runs. It would go on writing into files that have lost their
 * place, or spoil the new ones, so it looks at them before and after each change.
 */
function keepDatabase(sql: DatabaseSync, data: OwnFile, path: string, onLost: OnLost): Database {
  const log = openOwnFile(`${path}-wal`);
  const isOwn = () => data.isOwn() && log.isOwn();
  const assertOwn = () => {
    if (!isOwn()) onLost(path);
  };

  const ask = (what: "page_count" | "freelist_count") =>
    Number(sql.prepare(`PRAGMA ${what}`).get()?.[what]);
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
  const free = ask("freelist_count");
  const used = ask("page_count") - free;
  // Such a version has overwritten nothing of what was deleted.
  const isOlder = nameInFile(data.file) === 0;
  if ((isOlder || free > used) && used < MOST_PAGES_WRITTEN_ANEW) {
    whereItFits(() => sql.exec("VACUUM"));
  }
  merge();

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
      if (!isMerged) merge();
    },
    close() {
      // Closing it merges the log, which would spoil another's database.
      if (!isOwn()) return;
      merge();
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
