import { expect, onTestFinished, test, vi } from "vitest";
import { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { type Answer, startAnsweringServer } from "../hq-connection/testing/answering-server.ts";
import { registerConnectedAccountChannels } from "./connected-account-channels.ts";
import { createPageCalls } from "./testing/page-calls.ts";

async function hqThatAnswers(answer: Answer) {
  const server = await startAnsweringServer(() => answer);
  onTestFinished(server.close);
  const { channels, ask } = createPageCalls();
  const openBrowser = vi.fn(async () => {});
  registerConnectedAccountChannels(channels, {
    hq: async () => new GatewayManagementClient(server.url, "key"),
    openBrowser,
  });
  return { server, ask, openBrowser };
}

test("an HQ without accounts is told from one that fails or is gone", async () => {
  expect(await (await hqThatAnswers({ status: 404 })).ask("connectedAccounts:get")).toBeNull();
  const { ask, server } = await hqThatAnswers({ status: 503 });
  await expect(ask("connectedAccounts:get")).rejects.toThrow(
    "The HQ could not read the accounts (HTTP 503).",
  );
  server.close();
  await expect(ask("connectedAccounts:get")).rejects.toThrow("HQ is not reachable.");
});

const accounts = {
  cursor: 1,
  serverTime: "2026-03-04T05:06:07Z",
  services: [],
  capabilities: [],
  accounts: [],
  attempts: [],
  actions: [],
};
const reasoned = { error: "No.", details: { reason: "label_taken", snapshot: accounts } };

test.each([
  ["<html>", null, "HQ answered 409"],
  [{ error: "No." }, null, "No."],
  [reasoned, reasoned, "No."],
])("the refusal %j is an answer", async (body, error, message) => {
  const { ask } = await hqThatAnswers({ status: 409, body });
  const refusal = { ok: false, status: 409, error, message };
  expect(await ask("connectedAccounts:command", {})).toEqual(refusal);
  expect(await ask("connectedAccounts:action", "a")).toEqual(refusal);
});

test("a command may have been carried out when only a relay answers", async () => {
  const { ask } = await hqThatAnswers({ status: 502, body: "<html>" });
  await expect(ask("connectedAccounts:command", {})).rejects.toMatchObject({
    kind: "hqAnswerLost",
    message: "HQ could not do this now. Try again.",
  });
});

test("only a web page is opened for a sign-in", async () => {
  const signIn = { attemptId: "t", authorizeUrl: "file:///etc/passwd" };
  const { ask, openBrowser } = await hqThatAnswers({ body: { snapshot: accounts, signIn } });
  await expect(ask("connectedAccounts:command", {})).rejects.toThrow("not a web page");
  expect(openBrowser).not.toHaveBeenCalled();
});
