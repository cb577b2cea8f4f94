/*
 * Drives the account routes of a running test HQ over HTTP, and plays slash commands in a chat to
 * bring about a held send and an expired account. One test takes a sign-in from a repeated connect
 * to a denied page; the other carries waiting needs over a restart on the same data directory and
 * then settles them.
 */
import { randomUUID } from "node:crypto";
import type {
  AccountCommandResult,
  ConnectedAccountsSnapshot,
} from "@orvanta/desktop/shared/connected-accounts.ts";
import { expect, onTestFinished, test } from "vitest";
import { messageTo, startTestHq, type TestHq } from "../../testing/test-hq.ts";

/**
 * Each call gets a fresh request id, so two calls count as two commands unless a test passes the
 * same id on purpose.
 */
const command = (hq: TestHq, operation: object, requestId: string = randomUUID()) =>
  hq.request<AccountCommandResult>("POST", "/accounts/commands", { requestId, operation });

const read = async (hq: TestHq) =>
  (await hq.request<ConnectedAccountsSnapshot>("GET", "/accounts")).body;

async function play(hq: TestHq, text: string) {
  const conversation = await hq.newConversation();
  const chat = await hq.follow(conversation);
  chat.send(messageTo(conversation, text));
  await chat.frame("done");
}

test("a repeated connect is one sign-in, whose page works once and only with its ticket", async () => {
  const hq = await startTestHq();
  onTestFinished(hq.remove);
  const connect = { type: "connect", serviceId: "postbox", label: "Work", redirect: "loopback" };
  const { signIn } = (await command(hq, connect, "same")).body;
  expect((await command(hq, connect, "same")).body.signIn).toEqual(signIn);

  const post = async (address: string) => (await fetch(address, { method: "POST" })).status;
  expect(await post(`${signIn?.authorizeUrl}x/allow`)).toBe(404);
  // `fetch` resolves the `..` before it sends, so this reaches `/accounts/commands` without a
  // bearer token.
  expect(await post(`${hq.baseUrl}/sign-in/../accounts/commands`)).toBe(401);
  expect(await post(`${signIn?.authorizeUrl}/deny`)).toBe(200);
  expect(await post(`${signIn?.authorizeUrl}/allow`)).toBe(404);
  // Denying removes the account that was still signing in, while its attempt stays listed with the
  // way it ended.
  expect(await read(hq)).toMatchObject({ accounts: [], attempts: [{ end: "cancelled" }] });
});

test("what waits needs the user until it is settled, also after a restart", async () => {
  const first = await startTestHq();
  await play(first, "/held-send");
  await play(first, "/account-expired");
  const before = await read(first);
  first.close();

  const hq = await startTestHq({}, first.dataDir);
  onTestFinished(hq.remove);
  const actionId = before.actions[0]?.id;
  expect((await hq.client.listNeedsYou())?.items).toMatchObject([
    { kind: "confirm_action", ref: { actionId } },
    { kind: "account_needs_reauth" },
  ]);

  const { snapshot } = (await command(hq, { type: "remove", accountId: before.accounts[0]?.id }))
    .body;
  expect(snapshot.cursor).toBeGreaterThan(before.cursor);
  expect((await hq.client.listNeedsYou())?.items).toEqual([]);
  // The removal has cancelled the action, and a closed action is refused before its digest is
  // compared, so "d" need not match anything.
  expect((await command(hq, { type: "confirm_action", actionId, digest: "d" })).body).toMatchObject(
    {
      details: { reason: "action_closed" },
    },
  );
});
