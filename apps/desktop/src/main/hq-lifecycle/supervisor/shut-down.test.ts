import { expect, test } from "vitest";
import { orphanGroups } from "./shut-down.ts";

test("only what still runs as it did before the kill is killed with its HQ", () => {
  const tool = (pid: number, pgid: number, started = "t") => ({ pid, pgid, ppid: 7, started });
  const before = [tool(10, 10), tool(11, 7), tool(12, 3), tool(13, 13), tool(14, 14)];
  const after = [tool(10, 10), tool(11, 7), tool(12, 3), tool(13, 13, "later")];
  expect([...orphanGroups(7, before, after)]).toEqual([10, 7]);
});
