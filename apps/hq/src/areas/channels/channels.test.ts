import { expect, onTestFinished, test } from "vitest";
import { startTestHq } from "../../testing/test-hq.ts";

const rule = { condition: { type: "default" }, agentId: "robin", allowList: [], denyList: [] };

async function start() {
  const hq = await startTestHq();
  onTestFinished(hq.remove);
  const create = (name: string, more = {}) =>
    hq.request("POST", "/channels", {
      name,
      adapter: "telegram",
      globalDenyList: [],
      routing: [rule],
      ...more,
    });
  return { hq, create };
}

test("a change replaces one list; a taken name and a broken rule change nothing", async () => {
  const { hq, create } = await start();
  await create("a/b c");
  const path = "/channels/a%2Fb%20c";
  await hq.request("PUT", path, { globalDenyList: ["7"] });

  expect((await create("a/b c", { routing: [] })).status).toBe(409);
  const broken = { routing: [{ ...rule, condition: { type: "sender" } }] };
  expect((await hq.request("PUT", path, broken)).status).toBe(400);
  expect((await hq.request("GET", "/channels")).body).toMatchObject([
    { name: "a/b c", globalDenyList: ["7"], routing: [rule] },
  ]);
});

test("a channel takes over its pairing, and takes only its own credentials with it", async () => {
  const { hq, create } = await start();
  const held = async () =>
    Object.values((await hq.request("GET", "/credentials")).body).filter((name) =>
      /^(channel|whatsapp-auth):/.test(String(name)),
    );
  for (const key of ["whatsapp-auth:0a:keys", "channel:a:b:token"]) {
    await hq.request("POST", "/credentials", { key, value: "secret" });
  }
  await create("a:b");
  expect((await create("a", { adapter: "whatsapp", whatsappPairingId: "ff" })).status).toBe(404);
  await create("a", { adapter: "whatsapp", whatsappPairingId: "0a" });
  expect(await held()).toEqual(["channel:a:whatsapp-auth:keys", "channel:a:b:token"]);

  await hq.request("DELETE", "/channels/a");
  expect(await held()).toEqual(["channel:a:b:token"]);
  await hq.request("DELETE", "/channels/a%3Ab");
  expect(await held()).toEqual([]);
});
