/*
 * Pins two rules for agent folders. A path that ends in the agent's own workspace folder, or is
 * blank, counts as no chosen folder, with either kind of slash. Opening a folder is refused when
 * the HQ runs on another computer.
 */
import { expect, test } from "vitest";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { customWorkspace, openWorkspace, splitWorkspacePath } from "./workspace.ts";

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

test("the folder of a remote HQ is not opened on this computer", async () => {
  const { calls } = installFakeBridge({
    gatewayConnectionGet: async () => ({
      profile: { mode: "relay" },
      hasRemoteSecrets: true,
      health: "healthy",
    }),
  });
  await expect(openWorkspace("/srv/site")).rejects.toThrow("on your HQ's computer");
  // The connection is the one thing asked of the bridge, so the refusal comes before any request
  // to open the folder.
  expect(calls).toEqual([["gatewayConnectionGet"]]);
});
