import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createAccountTokenBroker } from "./account-token-broker.ts";

beforeEach(() => {
  vi.useFakeTimers({ now: 0 });
});
afterEach(() => {
  vi.useRealTimers();
});

const tokenWith = (claims: object) =>
  `head.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.signature`;
const tokenUntil = (exp: number | undefined) => tokenWith({ exp });

function createBroker() {
  const asked: string[] = [];
  const page = { isOpen: true };
  const broker = createAccountTokenBroker({
    request: (id) => {
      if (page.isOpen) asked.push(id);
      return page.isOpen;
    },
  });
  const answer = (token: string | null) => broker.resolve(asked.at(-1) ?? "", token);
  /** Gives the broker a token as the page would. */
  const fill = async (token: string) => {
    const first = broker.getToken();
    answer(token);
    await first;
    asked.length = 0;
  };
  return { broker, asked, page, answer, fill };
}

test("callers at the same time share one request", async () => {
  const { broker, asked, answer } = createBroker();
  const calls = Promise.all([broker.getToken(), broker.getToken()]);
  answer(tokenUntil(60));
  expect(await calls).toEqual([tokenUntil(60), tokenUntil(60)]);
  expect(asked).toHaveLength(1);
});

test("a token is kept until 5 s before its end, and used to its end when nobody can be asked", async () => {
  const { broker, asked, page, fill } = createBroker();
  await fill(tokenUntil(60));
  vi.setSystemTime(54_000);
  expect(await broker.getToken()).toBe(tokenUntil(60));
  expect(asked).toHaveLength(0);
  vi.setSystemTime(56_000);
  page.isOpen = false;
  expect(await broker.getToken()).toBe(tokenUntil(60));
  vi.setSystemTime(60_000);
  expect(await broker.getToken()).toBeNull();
});

test.each([
  ["is an hour behind", 0, 60_000],
  ["was set back by an hour", 3_600_000, 0],
])("no token is kept beyond its lifetime by a clock that %s", async (_case, before, after) => {
  const { broker, asked, fill } = createBroker();
  vi.setSystemTime(before);
  await fill(tokenWith({ iat: 3600, exp: 3660 }));
  vi.setSystemTime(after);
  broker.getToken();
  expect(asked).toHaveLength(1);
});

test("a null token drops the kept one, a missing answer and another id don't", async () => {
  const { broker, answer, fill } = createBroker();
  await fill(tokenUntil(60));
  vi.setSystemTime(55_000);
  const unanswered = broker.getToken();
  broker.resolve("another id", null);
  broker.dropPending();
  expect(await unanswered).toBe(tokenUntil(60));

  const signedOut = broker.getToken();
  answer(null);
  expect(await signedOut).toBeNull();
  const next = broker.getToken();
  broker.dropPending();
  expect(await next).toBeNull();
});

test("an answer after 5 s comes too late", async () => {
  const { broker, asked, answer } = createBroker();
  const call = broker.getToken();
  vi.advanceTimersByTime(5_000);
  expect(await call).toBeNull();
  answer(tokenUntil(60));
  broker.getToken();
  expect(asked).toHaveLength(2);
});

test("whoever was signed in a moment ago isn't signed out for want of an answer", async () => {
  const { broker, fill } = createBroker();
  await fill(tokenUntil(60));
  vi.setSystemTime(60_000);
  const call = broker.getToken();
  vi.advanceTimersByTime(5_000);
  await expect(call).rejects.toThrow("We could not reach orvanta.");
});

test("clearing lets the waiting callers go with nothing", async () => {
  const { broker, answer, asked } = createBroker();
  const call = broker.getToken();
  broker.clear();
  expect(await call).toBeNull();
  answer(tokenUntil(60));
  broker.getToken();
  expect(asked).toHaveLength(2);
});

test.each([tokenUntil(undefined), "no token at all"])(
  "a token without a readable end is used once: %s",
  async (token) => {
    const { broker, asked, answer } = createBroker();
    const call = broker.getToken();
    answer(token);
    expect(await call).toBe(token);
    broker.getToken();
    expect(asked).toHaveLength(2);
  },
);
