import { expect, test } from "vitest";
import { openDatabase } from "./database.ts";

test("a change that finds the disk full says so, and the next one succeeds", () => {
  const { sql, transaction, close } = openDatabase(":memory:");
  const write = (size: number) =>
    transaction(() => sql.prepare("INSERT INTO credentials VALUES (?, '')").run("x".repeat(size)));
  sql.exec("PRAGMA max_page_count = 40");
  expect(() => write(1_000_000)).toThrow("database or disk is full");
  write(1);
  expect(sql.prepare("SELECT name FROM credentials").all()).toEqual([{ name: "x" }]);
  close();
});
