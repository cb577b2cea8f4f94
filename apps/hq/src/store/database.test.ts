import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "./database.ts";

function newFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), "hq-database-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

test("a change that finds the disk full says so, and the next one succeeds", () => {
  const { sql, transaction, close } = openDatabase(join(newFolder(), "hq.db"));
  const write = (size: number) =>
    transaction(() => sql.prepare("INSERT INTO credentials VALUES (?, '')").run("x".repeat(size)));
  sql.prepare("PRAGMA max_page_count = 40").get();
  expect(() => write(1_000_000)).toThrow("database or disk is full");
  write(1);
  expect(sql.prepare("SELECT name FROM credentials").all()).toEqual([{ name: "x" }]);
  close();
});

test("a log that belongs to another copy of the database is dropped, and its own never", () => {
  const folder = newFolder();
  const path = join(folder, "hq.db");
  const copy = (name: string) => {
    for (const part of ["", "-wal"]) copyFileSync(path + part, join(folder, name + part));
  };
  const namesIn = (database: string, log: string) => {
    copyFileSync(join(folder, database), join(folder, "laid"));
    copyFileSync(join(folder, `${log}-wal`), join(folder, "laid-wal"));
    const { sql, close } = openDatabase(join(folder, "laid"));
    const names = sql.prepare("SELECT name FROM credentials").all();
    expect(sql.prepare("PRAGMA integrity_check").get()).toEqual({ integrity_check: "ok" });
    close();
    return names.map(({ name }) => name);
  };

  const { sql, tidy, close } = openDatabase(path);
  const write = sql.prepare("INSERT INTO credentials VALUES (?, '')");
  copy("new");
  write.run("one");
  copy("busy");
  tidy();
  copy("idle");
  write.run("two");
  copy("later");
  close();

  expect(namesIn("busy", "busy")).toEqual(["one"]);
  expect(namesIn("later", "later")).toEqual(["one", "two"]);
  expect(namesIn("busy", "later")).toEqual([]);
  expect(namesIn("later", "busy")).toEqual(["one"]);
  expect(namesIn("later", "new")).toEqual(["one"]);
  expect(namesIn("idle", "busy")).toEqual(["one"]);
});
