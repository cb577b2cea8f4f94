// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type {
  AccountCommandAnswer,
  ConnectedAccountsSnapshot,
} from "../../shared/connected-accounts.ts";
import { openDrafts } from "../drafts/drafts.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost, installFakeBridge } from "../testing/fake-bridge.ts";
import { useConnectedAccountsStore } from "./connected-accounts-store.ts";
import { watchConnectedAccounts } from "./connected-accounts-watch.ts";

const store = useConnectedAccountsStore.getState;
const MINUTE = 60_000;
/** An hour ahead of this computer's clock. */
const hqTime = (ms = 0) => new Date(Date.now() + 60 * MINUTE + ms).toISOString();

const snapshot = (cursor: number, more: Partial<ConnectedAccountsSnapshot> = {}) => ({
  cursor,
  serverTime: hqTime(),
  services: [],
  capabilities: [],
  accounts: [],
  attempts: [],
  actions: [],
  ...more,
});

const refusal = (reason: string): AccountCommandAnswer => ({
  ok: false,
  status: 400,
  error: { details: { reason } },
  message: "The HQ says no.",
});

const CONNECT = {
  type: "connect",
  serviceId: "mail",
  label: "Work",
  redirect: "loopback",
} as const;

const yes = { type: "confirm_action", actionId: "a", digest: "d" } as const;

beforeEach(() => {
  vi.useFakeTimers();
  resetHqStores();
});
afterEach(() => vi.useRealTimers());

test("a failed read is repeated until it succeeds, and an event that tells no news costs none", async () => {
  const refused = new Error("HQ is busy.");
  const read = vi
    .fn()
    .mockRejectedValueOnce(refused)
    .mockRejectedValueOnce(refused)
    .mockResolvedValue(snapshot(2));
  const bridge = installFakeBridge({
    connectedAccountsGet: read,
  });
  const stop = watchConnectedAccounts();
  await vi.advanceTimersByTimeAsync(6000);
  expect(store()).toMatchObject({ snapshot: null, readError: "HQ is busy." });
  await vi.advanceTimersByTimeAsync(MINUTE);
  expect(store()).toMatchObject({ snapshot: { cursor: 2 }, readError: null });
  expect(read).toHaveBeenCalledTimes(3);

  read.mockClear();
  for (const data of ['{"cursor":2}', '{"cursor":3}', "?"]) {
    bridge.emit("onGatewayEvent", "accounts:changed", data);
  }
  expect(read).toHaveBeenCalledTimes(2);

  const older = Promise.withResolvers<never>();
  read.mockReturnValueOnce(older.promise);
  const reads = [store().load(), store().load()];
  await reads[1];
  older.reject(refused);
  await reads[0];
  expect(store().readError).toBeNull();
  stop();
});

test("an HQ that came back without its last changes is believed, and no late answer", async () => {
  const answers = [snapshot(5), snapshot(4), snapshot(2, { serverTime: hqTime(MINUTE) })];
  installFakeBridge({ connectedAccountsGet: async () => answers.shift() ?? null });
  const cursors = [];
  for (let read = 0; read < 3; read += 1) {
    await store().load();
    cursors.push(store().snapshot?.cursor);
  }
  expect(cursors).toEqual([5, 5, 2]);
});

test("a sign-in is followed until a minute after it expires by the HQ's clock", async () => {
  const waiting = snapshot(1, { attempts: [{ id: "a", accountId: "x", phase: "waiting" }] });
  const signIn = { attemptId: "a", expiresAt: hqTime(5 * MINUTE), authorizeUrl: "https://a.test" };
  const send = vi
    .fn()
    .mockRejectedValueOnce(new Error("No connection."))
    .mockResolvedValue({ ok: true, result: { snapshot: waiting, signIn } });
  installFakeBridge({ connectedAccountsCommand: send, connectedAccountsGet: async () => waiting });

  await store().startSignIn("mail", CONNECT);
  expect(store().signIn).toMatchObject({ phase: "unsent", message: "No connection." });
  await store().retrySignIn();
  expect(send.mock.calls[1]).toEqual(send.mock.calls[0]);

  await vi.advanceTimersByTimeAsync(6 * MINUTE);
  expect(store().signIn?.phase).toBe("open");
  await vi.advanceTimersByTimeAsync(2000);
  expect(store().signIn).toMatchObject({ phase: "ended", end: "interrupted" });
  expect(vi.getTimerCount()).toBe(0);
});

test.each([
  ["this HQ", { phase: "waiting" }, { phase: "open", operation: CONNECT }],
  ["this HQ", { phase: "ended", end: "connected" }, { phase: "ended", end: "connected" }],
  ["another HQ", { phase: "waiting" }, null],
])("a page that begins anew with %s, where the sign-in is %j", async (hq, now, shown) => {
  const attempt = { id: "a", accountId: "x", phase: "waiting" };
  const signIn = { attemptId: "a", expiresAt: hqTime(5 * MINUTE), authorizeUrl: "https://a.test" };
  const result = { snapshot: snapshot(1, { attempts: [attempt] }), signIn };
  const { calls } = installFakeBridge({
    connectedAccountsCommand: async () => ({ ok: true, result }),
    connectedAccountsGet: async () => snapshot(2, { attempts: [{ ...attempt, ...now }] }),
    draftsWrite: () => undefined,
  });
  const begin = (hq: string) => openDrafts(Promise.resolve({ hq, drafts: {} }));
  await begin("this HQ");
  await store().startSignIn("mail", CONNECT);
  resetHqStores();
  await begin(hq);
  await store().load();
  expect(store().signIn).toEqual(shown && expect.objectContaining(shown));

  await store().retrySignIn();
  const sent = calls.filter(([method]) => method === "connectedAccountsCommand");
  expect(sent).toHaveLength(shown?.phase === "open" ? 2 : 1);
  expect(sent.at(-1)).toEqual(sent[0]);
});

test.each([
  ["digest_mismatch", "text_changed", 0],
  ["action_closed", "done", 1],
  ["not_allowed", { failed: "This HQ cannot take a yes, because it has no sign-in token." }, 0],
  ["other", { failed: "The HQ says no." }, 0],
])("a yes refused with %s", async (reason, outcome, reads) => {
  const read = vi.fn(async () => snapshot(1));
  installFakeBridge({
    connectedAccountsCommand: async () => refusal(reason),
    connectedAccountsGet: read,
  });
  expect(await store().answer(yes, () => {})).toEqual(outcome);
  expect(read).toHaveBeenCalledTimes(reads);
});

test("a sign-in that did not start is forgotten once its account is connected, if it wasn't before", async () => {
  const account = { id: "a", serviceId: "mail", label: "Work", status: "connected", allowed: [] };
  installFakeBridge({
    connectedAccountsCommand: () => Promise.reject(new Error("No connection.")),
    connectedAccountsGet: vi
      .fn()
      .mockResolvedValueOnce(snapshot(1))
      .mockResolvedValue(snapshot(2, { accounts: [account] })),
  });
  await store().startSignIn("mail", CONNECT);
  await store().load();
  expect(store().signIn?.phase).toBe("unsent");
  await store().load();
  expect(store().signIn).toBe(null);
  await store().startSignIn("mail", CONNECT);
  expect(store().signIn?.phase).toBe("unsent");
});

const action = {
  id: "a",
  accountId: "x",
  conversationId: "c",
  toolCallId: "t",
  title: "Send an email",
  agentName: "Ada",
  effect: "send",
  expiresAt: "",
  createdAt: "",
} as const;
test.each([
  ["sent", "done"],
  ["pending", { failed: "HQ did not answer. Try again." }],
])(
  "a yes whose answer is lost goes out once, and counts as the HQ shows it: %s",
  async (status, outcome) => {
    const { calls } = installFakeBridge({
      connectedAccountsCommand: () => Promise.reject(answerLost()),
      connectedAccountsGet: vi
        .fn()
        .mockRejectedValueOnce(answerLost())
        .mockResolvedValue(snapshot(3, { actions: [{ ...action, status }] })),
    });
    const answer = store().answer(yes, () => {});
    await vi.advanceTimersByTimeAsync(MINUTE);
    expect(await answer).toEqual(outcome);
    expect(calls.filter(([method]) => method === "connectedAccountsCommand")).toHaveLength(1);
  },
);

test("one account command runs at a time, and its refusal stands at its row", async () => {
  const { calls } = installFakeBridge({
    connectedAccountsCommand: async () => refusal("not_allowed"),
  });
  await Promise.all(["a", "b"].map((id) => store().command(id, { type: "remove", accountId: id })));
  expect(calls).toHaveLength(1);
  expect(store()).toMatchObject({ busy: null, rowError: { accountId: "a" } });
});
