import { expect, test } from "vitest";
import type { PortOwnerAnswer } from "../process/port-probes.ts";
import { judgeUpdateTarget } from "./replace.ts";
import { orphanGroups } from "./shut-down.ts";

const hq = { pid: 7, startedAt: "t" };
const owner = (given: object): PortOwnerAnswer => ({ type: "owner", ...hq, ...given });

test.each([
  ["both name it", hq, owner({}), "same"],
  ["its file names another start", { ...hq, startedAt: "u" }, owner({}), "other"],
  ["another process answers", hq, owner({ pid: 8 }), "other"],
  ["another start answers", hq, owner({ startedAt: "u" }), "other"],
  ["the process that answers is unknown", hq, owner({ pid: undefined }), "unknown"],
  ["its file is gone", null, owner({}), "unknown"],
  ["nothing answers", hq, { type: "free" } as const, "unknown"],
])("an HQ that is to be replaced: %s", (_case, ports, answer, expected) => {
  expect(judgeUpdateTarget(hq, ports, answer)).toBe(expected);
});

test("only what still runs as it did before the kill is killed with its HQ", () => {
  const tool = (pid: number, pgid: number, started = "t") => ({ pid, pgid, ppid: 7, started });
  const before = [tool(10, 10), tool(11, 7), tool(12, 3), tool(13, 13), tool(14, 14)];
  const after = [tool(10, 10), tool(11, 7), tool(12, 3), tool(13, 13, "later")];
  expect([...orphanGroups(7, before, after)]).toEqual([10, 7]);
});
