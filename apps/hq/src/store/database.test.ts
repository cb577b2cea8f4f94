import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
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

test("what was deleted can't be read in the files", () => {
  const folder = newFolder();
  const { sql, tidy, close } = openDatabase(join(folder, "hq.db"));
  sql.prepare("INSERT INTO credentials VALUES ('long', ?)").run("a secret ".repeat(1000));
  tidy();
  sql.prepare("DELETE FROM credentials").run();
  tidy();
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name), "latin1"));
  expect(files.filter((file) => file.includes("secret"))).toEqual([]);
  close();
});

test("a file that is mostly free gives its room back with the next start", () => {
  const path = join(newFolder(), "hq.db");
  const hq = openDatabase(path);
  hq.sql.prepare("INSERT INTO credentials VALUES ('long', ?)").run("x".repeat(1e6));
  hq.sql.prepare("DELETE FROM credentials").run();
  hq.close();
  expect(statSync(path).size).toBeGreaterThan(1e6);
  openDatabase(path).close();
  expect(statSync(path).size).toBeLessThan(2e5);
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
