/*
 * Sends each path through customWorkspace and a chosen one on through splitWorkspacePath, with
 * both kinds of slash. Null stands for no chosen folder.
 */
import { expect, test } from "vitest";
import { customWorkspace, splitWorkspacePath } from "./workspace.ts";

test.each([
  ["/hq/workspaces/a1/", null],
  ["C:\\hq\\workspaces\\a1", null],
  [" ", null],
  ["/hq/workspaces/a2", { parent: "/hq/workspaces/", name: "a2" }],
  ["C:\\work\\site\\", { parent: "C:\\work\\", name: "site" }],
  ["a1", { parent: "", name: "a1" }],
])("the agent a1 in %j has the chosen folder %j", (path, shown) => {
  const chosen = customWorkspace(path, "a1");
  expect(chosen && splitWorkspacePath(chosen)).toEqual(shown);
});
