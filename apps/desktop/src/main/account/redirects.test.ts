import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { createControlPlaneClient } from "./control-plane-client.ts";
import { completeClaudeOAuth } from "./provider-sign-ins/claude-sign-in.ts";
import { startCodexOAuth } from "./provider-sign-ins/codex-sign-in.ts";
import { startOpenRouterOAuth } from "./provider-sign-ins/openrouter-sign-in.ts";

/** Below the ports that the system lends, so that no other test's connection is in the way. */
const codexPort = 10_000 + (process.pid % 10_000);
const { signal } = new AbortController();

async function startServer(status: number, location = "") {
  const requests: string[] = [];
  const server = createServer(async (request, response) => {
    requests.push((await request.toArray()).join(""));
    response.writeHead(status, { location }).end();
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  return { requests, url: `http://127.0.0.1:${(server.address() as AddressInfo).port}` };
}

/** The browser comes back at once. */
const returnTo = (callback: (query: URLSearchParams) => string) => async (address: string) => {
  const { searchParams } = new URL(address);
  const answer = { code: "the-code", state: searchParams.get("state") ?? "" };
  await fetch(`${callback(searchParams)}?${new URLSearchParams(answer)}`);
};

// Such as that of a company's network, whose certificates the computer trusts.
test.each<[string, (url: string) => Promise<unknown>]>([
  [
    "the HQ's chat key",
    (url) => createControlPlaneClient(url, async () => "bearer").setWebChatToken("hq", "chat"),
  ],
  [
    "a sign-in to Claude",
    (url) =>
      completeClaudeOAuth({ signInPage: url, platform: url, clientId: "" }, "the-code", {
        state: "",
        verifier: "",
      }),
  ],
  [
    "a sign-in to ChatGPT",
    (url) => {
      const openBrowser = returnTo(() => `http://127.0.0.1:${codexPort}/auth/callback`);
      const service = { authorizationServer: url, clientId: "" };
      return startCodexOAuth({ service, openBrowser, port: codexPort }, signal);
    },
  ],
  [
    "a sign-in to OpenRouter",
    (url) => {
      const openBrowser = returnTo((query) => query.get("callback_url") ?? "");
      return startOpenRouterOAuth({ service: { signInPage: url, api: url }, openBrowser }, signal);
    },
  ],
])("%s follows no redirect to another host", async (_secret, send) => {
  vi.spyOn(console, "error").mockReturnValue();
  const other = await startServer(200);
  const asked = await startServer(307, other.url);
  await send(asked.url).catch(() => {});
  expect(asked.requests).toHaveLength(1);
  expect(other.requests).toEqual([]);
});
