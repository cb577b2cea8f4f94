import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { openDatabase } from "./database.ts";
import { isWholeSet } from "./log-link.ts";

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

test("a copy of the files tells whether they belong together, and whether one is missing", () => {
  const folder = newFolder();
  const path = join(folder, "hq.db");
  const copied = (name: string) => {
    for (const part of ["", "-wal"]) copyFileSync(path + part, join(folder, name + part));
    return isWholeSet(join(folder, name));
  };
  const laidTogether = (database: string, log: string) => {
    copyFileSync(join(folder, database), join(folder, "mixed"));
    copyFileSync(join(folder, `${log}-wal`), join(folder, "mixed-wal"));
    return isWholeSet(join(folder, "mixed"));
  };

  const { sql, forgetDeleted, close } = openDatabase(path);
  const write = sql.prepare("INSERT INTO credentials VALUES (?, '')");
  write.run("one");
  expect(copied("busy")).toBe(true);
  forgetDeleted();
  expect(copied("idle")).toBe(true);
  write.run("two");
  expect(copied("later")).toBe(true);
  close();
  expect(isWholeSet(path)).toBe(true);

  expect(laidTogether("busy", "idle")).toBe(false);
  expect(laidTogether("busy", "later")).toBe(false);
  expect(laidTogether("idle", "busy")).toBe(false);
  expect(laidTogether("later", "busy")).toBe(false);
});
