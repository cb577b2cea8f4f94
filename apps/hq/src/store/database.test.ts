import { copyFileSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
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

test("what was deleted can't be read in the files, however often it was moved", () => {
  const path = join(newFolder(), "hq.db");
  const { sql, transaction, forgetDeleted, tidy, close } = openDatabase(path);
  const write = sql.prepare("INSERT OR REPLACE INTO credentials VALUES (?, ?)");
  const remove = sql.prepare("DELETE FROM credentials WHERE name = ?");
  const names = Array.from({ length: 2000 }, (_, at) => `text ${(at * 7919) % 2000};`);
  transaction(() => {
    for (const length of [300, 1100, 700]) {
      for (const [at, name] of names.entries()) write.run(name, name.repeat((at * length) % 97));
    }
  });
  for (const name of names.slice(0, 1000)) remove.run(name);
  forgetDeleted();
  tidy();
  const files = readFileSync(path, "latin1") + readFileSync(`${path}-wal`, "latin1");
  expect(names.filter((name) => files.includes(name))).toEqual(names.slice(1000));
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
