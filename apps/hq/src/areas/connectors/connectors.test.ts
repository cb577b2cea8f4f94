import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { startTestHq } from "../../testing/test-hq.ts";
import { isAllowed } from "./connector.ts";

test.each([
  ["https://mcp.a.test/x", "https://*.a.test/*", true],
  ["https://mcp.a.test/x", "https://*.a.test", true],
  ["https://mcp.a.test/x", "*", true],
  ["https://mcp.a.test/x", "https://mcp.a.test/y*", false],
  ["https://b.test/.a.test/", "https://*.a.test/*", false],
  ["https://mcpxa.test/", "https://mcp.a.test/*", false],
])("%s under the pattern %s: %s", (url, pattern, fits) => {
  expect(isAllowed(url, [pattern])).toBe(fits);
});

test("a plugin's connector is there while the plugin is trusted, and goes only with it", async () => {
  const hq = await startTestHq();
  onTestFinished(hq.remove);
  const manifest = join(hq.dataDir, "plugin.json");
  writeFileSync(manifest, JSON.stringify({ name: "notes", contributes: { mcp: ["memo"] } }));
  const install = (more = {}) =>
    hq.request("POST", "/plugins/install", { source: hq.dataDir, ...more });
  const connectors = async () => (await hq.request("GET", "/runtime/mcp/servers")).body;

  expect((await install({ name: ".." })).status).toBe(400);
  await install();
  await hq.request("PUT", "/plugins/notes", { trusted: true });
  expect(await connectors()).toMatchObject([{ name: "memo", plugin: "notes" }]);
  const removal = await hq.request("DELETE", "/runtime/mcp/servers/memo");
  expect(removal.body.error).toContain("comes from a plugin");

  expect((await install()).body).toMatchObject({
    installed: { trusted: false, noop: ["mcp"] },
    note: expect.stringContaining("replaces"),
  });
  expect(await connectors()).toEqual([]);
  expect((await hq.request("DELETE", "/plugins/notes")).status).toBe(200);
  expect(existsSync(manifest)).toBe(true);
});

test("an agent loses a connector that is removed, and doesn't get the next one of its name", async () => {
  const hq = await startTestHq();
  onTestFinished(hq.remove);
  const transport = { type: "streamable-http", url: "https://notes.test/mcp" };
  const add = () => hq.request("POST", "/runtime/mcp/servers", { name: "notes", transport });
  const [robin] = await hq.client.listAgents();
  await add();
  await hq.request("PUT", `/agents/${robin?.id}`, { mcpServers: ["other", "notes"] });
  await hq.request("DELETE", "/runtime/mcp/servers/notes");
  await add();
  expect((await hq.client.listAgents())[0]?.config?.mcpServers).toEqual(["other"]);
});
