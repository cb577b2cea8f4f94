import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { format } from "node:util";
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from "vitest";
import { type Cloud, startCloud } from "../../../../../tools/cloud/src/cloud.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import type { ClaudeOAuthFlow } from "../../shared/models.ts";
import { readProviderServices } from "../account/provider-sign-ins/provider-services.ts";
import { EXCHANGE_WAIT_MS } from "../account/provider-sign-ins/provider-tokens.ts";
import { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { type DevelopmentHq, startDevelopmentHq } from "../hq-connection/testing/development-hq.ts";
import { registerProviderSignInChannels } from "./provider-sign-in-channels.ts";
import { createPageCalls } from "./testing/page-calls.ts";

let folder: string;
let cloud: Cloud;
let hq: DevelopmentHq;
/** Below the ports that the system lends, so that no other test's connection is in the way. */
const codexPort = 20_000 + (process.pid % 10_000);
let client: GatewayManagementClient;
let hqStart: Promise<void>;
let profile: GatewayConnectionProfile;

const markSetupCompleted = vi.fn(async () => {});
/** What the user does in the browser. */
let browse: (address: string) => Promise<unknown>;
let page: ReturnType<typeof createPageCalls>;
const logged: string[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "provider-sign-ins-"));
  cloud = await startCloud({ accountPort: 0, controlPlanePort: 0, dataFolder: folder });
  hq = await startDevelopmentHq(folder);
});

afterAll(async () => {
  hq?.close();
  await cloud?.close();
  await rm(folder, { recursive: true, force: true });
});

beforeEach(async () => {
  for (const level of ["log", "info", "warn", "error"] as const) {
    vi.spyOn(console, level).mockImplementation((...args) => void logged.push(format(...args)));
  }
  logged.length = 0;
  markSetupCompleted.mockClear();
  browse = allow;
  profile = { mode: "local" };
  client = (await hq.local().client()) as GatewayManagementClient;
  hqStart = Promise.resolve();
  page = createPageCalls();
  registerProviderSignInChannels(page.channels, {
    services: readProviderServices(cloud.applicationEnv),
    openBrowser: async (address) => void browse(address),
    hq: () => hqStart.then(() => client),
    hqProfile: async () => profile,
    markSetupCompleted,
    codexPort,
  });
});

test("Claude shows a code that the user pastes", async () => {
  const signIn = (await page.ask("claude:prepareOAuth")) as ClaudeOAuthFlow;
  const shown = await returnAddress(signIn.authorizeUrl);
  const code = `${shown.searchParams.get("code")}#${shown.searchParams.get("state")}`;
  const complete = (pasted: string) =>
    page.ask("claude:completeOAuth", "work", pasted, signIn.state, signIn.verifier);

  expect(await complete("mistyped-code")).toEqual({
    success: false,
    error: "Claude did not accept the code. Copy the whole code and paste it again.",
  });
  expect(await complete(`${shown.searchParams.get("code")}#of-another-sign-in`)).toEqual({
    success: false,
    error: "The code from Claude did not match this sign-in. Try again.",
  });
  const headers = { "content-type": "text/html" };
  const page511 = new Response("<h1>Sign in to this network</h1>", { status: 511, headers });
  vi.spyOn(globalThis, "fetch").mockResolvedValueOnce(page511);
  expect(await complete(code)).toEqual({
    success: false,
    error: "Claude did not answer. Check your connection, then try again.",
  });
  const busy = Response.json({ error: "rate_limit_error" }, { status: 429 });
  vi.spyOn(globalThis, "fetch").mockResolvedValueOnce(busy);
  expect(await complete(code)).toEqual({
    success: false,
    error: "Claude could not finish the sign-in. Try again.",
  });
  expect(await complete(code)).toEqual({ success: true });
  expect(await client.listCredentials()).toEqual(
    expect.arrayContaining(["anthropic-api-key:work", "anthropic-oauth-refresh:work"]),
  );
  expect(markSetupCompleted).toHaveBeenCalledOnce();
  expect(logged.join()).not.toMatch(new RegExp(`${signIn.verifier}|mistyped-code`));
});

test("Codex returns to its port, and only with this sign-in's state", async () => {
  const answers: unknown[] = [];
  browse = async (address) => {
    const callback = await returnAddress(address);
    const visit = async (change: (url: URL) => void) => {
      const url = new URL(callback);
      change(url);
      const answer = await fetch(url);
      answers.push([answer.status, (await answer.text()).split("\n", 1)[0]]);
    };
    await visit((url) => url.searchParams.set("state", "forged"));
    await visit((url) => url.searchParams.delete("code"));
    await visit((url) => {
      url.pathname = "/elsewhere";
    });
    await visit(() => {});
  };
  expect(await page.ask("codex:startOAuth", "default")).toEqual({ success: true });
  expect(answers).toEqual([
    [400, "State mismatch"],
    [400, "Missing authorization code"],
    [404, "Not found"],
    [200, "<!doctype html>"],
  ]);
  expect(await client.listCredentials()).toContain("openai-oauth-refresh:default");
  expect(logged).toEqual([]);
});

test("OpenRouter makes a key, and a forged return ends the sign-in", async () => {
  expect(await page.ask("openrouter:startOAuth", "default")).toEqual({ success: true });
  expect(await client.listCredentials()).toContain("openrouter-api-key:default");
  expect(markSetupCompleted).toHaveBeenCalledOnce();

  browse = async (address) => {
    const callback = await returnAddress(address);
    callback.searchParams.set("state", "forged");
    await fetch(callback);
  };
  expect(await page.ask("openrouter:startOAuth", "default")).toEqual({
    success: false,
    error: "The answer from OpenRouter did not match this sign-in. Try again.",
  });
});

describe("an HQ that doesn't answer when it gets what a sign-in brought", () => {
  const isStored = async () =>
    (await client.listCredentials()).includes("openrouter-api-key:from-browser");
  const signInWhile = async (meanwhile: () => unknown) => {
    browse = async (address) => {
      await meanwhile();
      await allow(address);
    };
    return page.ask("openrouter:startOAuth", "from-browser");
  };

  test("is asked again, at its new port too", async () => {
    const real = client;
    const gone = new GatewayManagementClient("http://127.0.0.1:9", "key");
    const first = await signInWhile(async () => {
      await hq.play({
        http: [
          { route: "PUT *", status: 503, times: 1 },
          { route: "PUT *", loseAnswer: true, times: 1 },
        ],
      });
      client = gone;
      setTimeout(() => {
        client = real;
      }, 200);
    });
    expect([first, await isStored()]).toEqual([{ success: true }, true]);
    expect(markSetupCompleted).toHaveBeenCalledOnce();
  });

  test.each(["codex", "openrouter"])(
    "gets nothing any more from a %s sign-in that is cancelled meanwhile",
    async (provider) => {
      const before = await client.listCredentials();
      const real = client;
      browse = async (address) => {
        client = new GatewayManagementClient("http://127.0.0.1:9", "key");
        await allow(address);
      };
      const abandoned = page.ask(`${provider}:startOAuth`, "late");
      // The first try has failed by then, and the next one is half a second away.
      await expect.poll(() => client).not.toBe(real);
      await new Promise((resolve) => setTimeout(resolve, 300));
      await page.ask(`${provider}:cancelOAuth`);
      client = real;
      expect(await abandoned).toMatchObject({ success: false });
      expect(await real.listCredentials()).toEqual(before);
    },
  );

  test("passes nothing on to the one that is chosen then", async () => {
    await client.removeCredential("openrouter-api-key:from-browser");
    const answer = await signInWhile(() => {
      profile = { mode: "relay", managementBaseUrl: "https://other.example" };
    });
    expect(answer).toMatchObject({
      success: false,
      error: expect.stringMatching(/^You changed to another HQ/),
    });
    expect(await isStored()).toBe(false);
  });
});

test.each([
  ["codex", "OAuth flow was cancelled or timed out"],
  ["openrouter", "The sign-in was cancelled."],
])("a new %s sign-in takes the place of the one that waits", async (provider, cancelled) => {
  const start = () => page.ask(`${provider}:startOAuth`, "default");
  const opened: string[] = [];
  browse = async (address) => void opened.push(address);
  const abandoned = start();
  await expect.poll(() => opened).toHaveLength(1);
  await page.ask(`${provider}:cancelOAuth`);
  const replaced = start();
  await expect.poll(() => opened).toHaveLength(2);
  browse = allow;
  expect(await start()).toEqual({ success: true });
  expect(await Promise.all([abandoned, replaced])).toEqual([
    { success: false, error: cancelled },
    { success: false, error: cancelled },
  ]);
});

test.each([
  ["codex", "default"],
  ["openrouter", "default"],
  // The HQ is asked whether it has one of such a name already.
  ["openrouter", "of old"],
])(
  'a %s sign-in for the key "%s" that is cancelled while the HQ starts opens no browser',
  async (provider, keyName) => {
    await client.setCredential("openrouter-api-key:of old", "x");
    const started = Promise.withResolvers<void>();
    hqStart = started.promise;
    browse = vi.fn(allow);
    const abandoned = page.ask(`${provider}:startOAuth`, keyName);
    await page.ask(`${provider}:cancelOAuth`);
    started.resolve();
    expect(await abandoned).toMatchObject({ success: false });
    expect(browse).not.toHaveBeenCalled();
  },
);

test("Codex waits a moment for its port", async () => {
  const last = createServer().listen(codexPort, "127.0.0.1");
  await once(last, "listening");
  setTimeout(() => last.close(), 50);
  expect(await page.ask("codex:startOAuth", "default")).toEqual({ success: true });
});

test("a sign-in that can't succeed says so at once", async () => {
  browse = async () => {};
  const other = createServer().listen(codexPort, "127.0.0.1");
  const startCodex = () => page.ask("codex:startOAuth", "default");
  expect(await startCodex()).toMatchObject({
    error: expect.stringMatching(/^Another program uses port 1455/),
  });
  await new Promise((resolve) => other.close(resolve));

  browse = async (address) => {
    const callback = await returnAddress(address);
    callback.searchParams.set("code", "unknown");
    await fetch(callback);
  };
  expect(await startCodex()).toMatchObject({
    error: expect.stringMatching(/^ChatGPT did not finish/),
  });

  browse = () => {
    throw new Error("There is no browser");
  };
  expect(await page.ask("openrouter:startOAuth", "default")).toEqual({
    success: false,
    error: "The sign-in did not start. Try again.",
  });
  expect(await page.ask("openrouter:startOAuth", "my key")).toEqual({
    success: false,
    error: "Key name must contain only letters, numbers, and hyphens.",
  });
});

test("Codex doesn't wait for ever for the tokens", async () => {
  const { timeout } = AbortSignal;
  const clock = vi
    .spyOn(AbortSignal, "timeout")
    .mockImplementation((ms) =>
      ms === EXCHANGE_WAIT_MS ? AbortSignal.abort() : timeout.call(AbortSignal, ms),
    );
  expect(await page.ask("codex:startOAuth", "default")).toEqual({
    success: false,
    error: "ChatGPT did not answer. Check your connection, then try again.",
  });
  clock.mockRestore();
});

/** The provider's page has one button, which leads back to the application. */
async function returnAddress(authorizeUrl: string): Promise<URL> {
  const answer = await fetch(authorizeUrl, { method: "POST", redirect: "manual" });
  const address = new URL(answer.headers.get("location") ?? "");
  if (address.port === "1455") address.port = String(codexPort);
  return address;
}

const allow = async (address: string) => fetch(await returnAddress(address));
