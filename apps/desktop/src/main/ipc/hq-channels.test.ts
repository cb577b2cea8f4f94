import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { bridge } from "../../shared/bridge-contract.ts";
import type { BridgeMethod, BridgeTable } from "../../shared/bridge-kinds.ts";
import { isRecord } from "../../shared/records.ts";
import { createHqConnection } from "../hq-connection/hq-connection.ts";
import { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import {
  type Answer,
  type AnsweringServer,
  type SeenRequest,
  startAnsweringServer,
} from "../hq-connection/testing/answering-server.ts";
import { createPage, memorySettings } from "../hq-connection/testing/development-hq.ts";
import { registerHqChannels } from "./hq-channels.ts";
import { createPageCalls, type PageCalls } from "./testing/page-calls.ts";

let server: AnsweringServer;
let answer: Answer | ((request: SeenRequest) => Answer | Promise<Answer>);
let page: PageCalls;

const ask = (channel: string, ...args: unknown[]) => page.ask(channel, ...args);

beforeEach(async () => {
  answer = {};
  server = await startAnsweringServer((request) =>
    typeof answer === "function" ? answer(request) : answer,
  );
  page = createPageCalls();
  const client = async () => new GatewayManagementClient(server.url, "bearer");
  const connection = createHqConnection({
    local: {
      ports: async () => ({ managementPort: server.port, channelPort: 2 }),
      managementToken: async () => "bearer",
      chatToken: async () => "chat",
      client,
    },
    settings: {
      ...memorySettings(),
      get: async () => ({ gatewayConnection: { mode: "local" } }),
    },
    remoteSecrets: async () => undefined,
    dataDir: "",
    system: { getLocale: () => "", getLocaleCountryCode: () => "" },
    push: createPage().push,
  });
  registerHqChannels(page.channels, connection, {
    onAgentsCounted: () => undefined,
    onSignInChanged: () => undefined,
    saveCredential: (hq, key, value) => hq.setCredential(key, value),
    onCredentialsListed: () => undefined,
  });
});

afterEach(() => server.close());

const isMethod = (entry: BridgeMethod | BridgeTable): entry is BridgeMethod =>
  typeof entry.channel === "string";

const methods = (table: BridgeTable): BridgeMethod[] =>
  Object.values(table).flatMap((entry) => (isMethod(entry) ? [entry] : methods(entry)));

it("answers every channel that the HQ stands behind", () => {
  const areas =
    /^(agents|needsYou|autonomy|threads|goals|routines|channels|credentials|chat|conversations|subagents|browser|browser-view|skills|memory|messageRouting|speech|models|mcp|plugins):/;
  const asked = methods(bridge)
    .filter(({ kind, channel }) => kind !== "event" && areas.test(channel))
    .map(({ channel }) => channel);
  expect(page.registered().toSorted()).toEqual(asked.toSorted());
});

describe("a call", () => {
  it.each<[string, unknown[], string, unknown?]>([
    ["browser:status", [{ refresh: "yes" }], "GET /browser/status"],
    ["browser:status", [{ refresh: true }], "GET /browser/status?refresh=1"],
    ["plugins:install", [{ source: "a/b", name: "" }], "POST /plugins/install", { source: "a/b" }],
    ["subagents:stop", ["s"], "POST /subagents/s/stop"],
    ["subagents:resume", ["s", "go on"], "POST /subagents/s/resume", { message: "go on" }],
    ["mcp:setAllowlist", [["https://*"]], "PUT /runtime/mcp/allowlist", ["https://*"]],
    ["skills:remove", ["ada", "a/b"], "DELETE /agents/ada/skills/a%2Fb"],
  ])("of %s %j asks %s", async (channel, args, line, body) => {
    await ask(channel, ...args).catch(() => "an answer that says nothing");
    expect(server.requests).toMatchObject([{ line, body }]);
  });

  it("creates a messaging channel without its token in the record", async () => {
    const config = { name: "ada", adapter: "telegram", routing: [], whatsappPairingId: "" };
    answer = { body: [] };
    await ask("channels:create", { ...config, token: "secret" });
    expect(server.requests).toMatchObject([
      { line: "GET /channels" },
      { line: "POST /credentials", body: { key: "channel:ada:token", value: "secret" } },
      { line: "POST /channels" },
    ]);
    expect(server.requests[2]?.body).toEqual({
      name: "ada",
      adapter: "telegram",
      globalDenyList: [],
      routing: [],
    });
  });

  it.each([
    ["accepted", true],
    ["not_checked", true],
    ["an answer that says nothing", true],
    ["not_accepted", false],
  ])("tries a provider's key before it takes the place of another: %s", async (result, isSaved) => {
    answer = { body: { result, checkedAt: null } };
    const saved = ask("credentials:set", "openai-api-key:work", "secret");
    if (isSaved) await saved;
    else await expect(saved).rejects.toThrow("The provider did not accept the key.");
    expect(server.lines().map((line) => line.replace(/_[0-9a-f-]{36}/, ""))).toEqual([
      "PUT /credentials/provider/openai/being_checked",
      "POST /credentials/provider/openai/being_checked/check",
      "DELETE /credentials/provider/openai/being_checked",
      ...(isSaved ? ["PUT /credentials/provider/openai/work"] : []),
    ]);
  });

  it("tries two keys of a provider at once, each by itself", async () => {
    const held = new Map<string, unknown>();
    answer = ({ line, body }) => {
      const [, path = ""] = line.split(" ");
      if (isRecord(body)) held.set(path, body.value);
      const isWrong = held.get(path.replace("/check", "")) === "wrong";
      return { body: { result: isWrong ? "not_accepted" : "accepted", checkedAt: null } };
    };
    const saved = Promise.allSettled([
      ask("credentials:set", "openai-api-key:work", "good"),
      ask("credentials:set", "openai-api-key:home", "wrong"),
    ]);
    expect((await saved).map(({ status }) => status)).toEqual(["fulfilled", "rejected"]);
  });

  it.each([
    { change: "set", args: ["new"], stored: [{ value: "new" }] },
    { change: "remove", args: [], stored: [] },
  ])("stores no key that was changed while it was tried: $change", async (given) => {
    const check = Promise.withResolvers<Answer>();
    let checks = 0;
    answer = ({ line }) => {
      const isCheck = line.endsWith("/check");
      if (isCheck) checks += 1;
      return isCheck && checks === 1 ? check.promise : { body: { result: "accepted" } };
    };
    const old = ask("credentials:set", "openai-api-key:work", "old");
    await vi.waitFor(() => expect(checks).toBe(1));
    await ask(`credentials:${given.change}`, "openai-api-key:work", ...given.args);
    check.resolve({ body: { result: "accepted", checkedAt: null } });
    await old;
    const stored = server.requests.filter(({ line }) =>
      line.endsWith("PUT /credentials/provider/openai/work"),
    );
    expect(stored.map(({ body }) => body)).toEqual(given.stored);
  });

  it("leaves no tried key behind when the HQ's answer to it is lost", async () => {
    answer = ({ line }) => ({ status: line.startsWith("PUT") ? 503 : 200 });
    await expect(ask("credentials:set", "openai-api-key:work", "secret")).rejects.toThrow();
    expect(server.lines().at(-1)).toMatch(/^DELETE .*openai.being_checked/);
  });

  it("ends the trial of a key only once no other computer can still be at it", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    answer = { body: ["openai-api-key:work", "openai-api-key:being_checked"] };
    expect(await ask("credentials:list")).toEqual(["openai-api-key:work"]);
    vi.advanceTimersByTime(30_000);
    await ask("credentials:list");
    expect(server.lines()).toEqual(["GET /credentials", "GET /credentials"]);
    vi.advanceTimersByTime(30_000);
    await vi.waitFor(() =>
      expect(server.lines().slice(2)).toEqual([
        "DELETE /credentials/provider/openai/being_checked",
      ]),
    );
  });

  it.each(["ada", ".", "..", "new-telegram", "New-WhatsApp"])(
    "writes nothing for a messaging channel named %j, which is taken or couldn't be opened",
    async (name) => {
      answer = { body: [{ name: "ada" }] };
      const config = { name, adapter: "telegram", routing: [], token: "secret" };
      await expect(ask("channels:create", config)).rejects.toThrow("Choose another name.");
      expect(server.lines().filter((line) => line !== "GET /channels")).toEqual([]);
    },
  );

  it.each<[string, unknown[], string]>([
    ["threads:action", ["t", "stop"], "Unknown thread action"],
    ["messageRouting:setMode", ["off"], 'mode must be "auto" or "ask"'],
    ["speech:setLanguage", ["en 1"], "Choose a language from the list."],
    ["browser:profiles:list", [" "], "agentId must be a non-empty string"],
    ["mcp:cancelAuthorization", [""], "name must be a non-empty string"],
    ["credentials:keyCheck", ["p".repeat(65), "?"], "provider must match /^[A-Za-z0-9._-]{1,64}$/"],
    ["memory:remove", ["ada", ".."], "can't be used as a name"],
  ])("of %s %j is refused before the HQ is asked", async (channel, args, message) => {
    await expect(ask(channel, ...args)).rejects.toThrow(message);
    expect(server.requests).toEqual([]);
  });
});

describe("an HQ's refusal", () => {
  const record = { code: "validation_failed", error: "It has ended.", retryable: false };

  it.each<[string, unknown[], Answer, unknown]>([
    ["skills:get", ["ada", "tea"], { status: 404 }, null],
    ["skills:lessons", ["ada", "tea"], { status: 500 }, null],
    [
      "subagents:stop",
      ["s"],
      { status: 409, body: record },
      { ok: false, reason: "It has ended." },
    ],
    ["subagents:stop", ["s"], { status: 409, body: " Gone. " }, { ok: false, reason: "Gone." }],
    [
      "subagents:resume",
      ["s", "?"],
      { status: 409, body: "" },
      { ok: false, reason: "the sub-agent refused this action (409)" },
    ],
    [
      "credentials:checkKey",
      ["openai", "default"],
      { status: 500 },
      { result: "not_checked", checkedAt: null },
    ],
    [
      "goals:command",
      ["c", {}],
      { status: 409, body: record },
      {
        ok: false,
        status: 409,
        error: {
          reason: "validation_failed",
          message: "It has ended.",
          retryable: false,
          snapshot: null,
        },
        message: "It has ended.",
      },
    ],
  ])("can be an answer: %s %j", async (channel, args, given, expected) => {
    answer = given;
    expect(await ask(channel, ...args)).toEqual(expected);
  });

  it.each<[string, unknown[], Answer, string]>([
    ["skills:get", ["ada", "tea"], { status: 500, body: "at 404" }, "HQ could not do this now."],
    ["subagents:stop", ["s"], { status: 404, body: record }, "It has ended."],
    ["agents:list", [], { status: 503, body: "" }, "HQ could not do this now. Try again."],
    ["credentials:keyCheck", ["openai", "a"], { status: 503 }, "HQ could not do this now."],
    ["routines:patch", ["r", {}], { status: 404 }, "HQ refused the request (404)."],
    ["channels:remove", ["ada"], { status: 404 }, "HQ refused the request (404)."],
    ["autonomy:patch", ["a", {}], { status: 409, body: record }, "It has ended."],
    ["goals:command", ["c", {}], { status: 502, body: "<h1>" }, "HQ could not do this now."],
  ])("otherwise reaches the page in words: %s", async (channel, args, given, message) => {
    answer = given;
    await expect(ask(channel, ...args)).rejects.toThrow(message);
  });
});

it("takes a network's sign-in page for no sign that a change was made", async () => {
  answer = { status: 200, type: "text/html", body: "<h1>Welcome to our café</h1>" };
  await expect(ask("agents:disable", "ada")).rejects.toThrow("HQ is not reachable");
});

it("knows an HQ without work of its own by its answer", async () => {
  answer = { status: 404, body: "" };
  expect(await ask("needsYou:list")).toBeNull();
  await expect(ask("routines:run", "r")).rejects.toThrow(
    "This HQ has no routines. Update the HQ, then try again.",
  );
});
