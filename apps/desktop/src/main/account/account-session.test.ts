import { expect, test, vi } from "vitest";
import { type AccountSessionDeps, createAccountHandlers } from "./account-session.ts";

const ada = { sessionId: "s1", orgId: "o1" };
const bob = { sessionId: "s2", orgId: "o2" };
const nobody = { sessionId: null, orgId: null };

function createSession(overrides: Partial<AccountSessionDeps> = {}) {
  const done: string[] = [];
  const note = (step: string) => () => void done.push(step);
  const asyncNote = (step: string) => async () => void done.push(step);
  let account = new AbortController();
  const flush = { wait: Promise.resolve() };
  const session = createAccountHandlers({
    clearToken: note("clear token"),
    dropPendingToken: note("drop pending"),
    saveEmail: async (email) => void done.push(`email ${email}`),
    healChatToken: asyncNote("heal"),
    noteFreshSignIn: note("note fresh"),
    analytics: {
      accountSignal: () => account.signal,
      reset: () => {
        done.push("reset");
        account.abort();
        account = new AbortController();
      },
      openSession: note("open"),
      signedIn: asyncNote("signed in"),
      sessionRestored: asyncNote("restored"),
      signOut: async (step) => {
        await flush.wait;
        step();
      },
    },
    ...overrides,
  });
  /** What was done since the last look. */
  const steps = async () => {
    await new Promise(setImmediate);
    return done.splice(0);
  };
  return { session, steps, flush };
}

test("the sign-in restored at launch keeps the token and the usage data", async () => {
  const { session, steps } = createSession();
  await session.signedIn("ada@x.test", false, ada);
  expect(await steps()).toEqual(["drop pending", "email ada@x.test", "restored", "heal"]);
  session.tokenChanged(ada);
  expect(await steps()).toEqual([]);
});

test("a fresh sign-in and another identity start afresh", async () => {
  const { session, steps } = createSession();
  await session.signedIn("ada@x.test", true, ada);
  expect(await steps()).toEqual([
    "note fresh",
    "clear token",
    "reset",
    "open",
    "email ada@x.test",
    "signed in",
    "heal",
  ]);
  session.tokenChanged({ ...ada, orgId: "o9" });
  expect(await steps()).toEqual(["clear token", "reset"]);
});

test("a sign-out removes the address, unless someone signed in meanwhile, and is remembered", async () => {
  const { session, steps, flush } = createSession();
  expect(session.wasSignedIn()).toBe(false);
  await session.signedIn("ada@x.test", false, ada);
  for (const identity of [bob, { ...bob }]) {
    const gate = Promise.withResolvers<void>();
    flush.wait = gate.promise;
    const overtaken = session.signedOut();
    await session.signedIn("bob@x.test", false, identity);
    gate.resolve();
    await overtaken;
    expect(await steps()).not.toContain("email undefined");
  }

  const signedOut = session.signedOut();
  session.tokenChanged(nobody);
  await signedOut;
  expect(await steps()).toContain("email undefined");
  expect(session.wasSignedIn()).toBe(true);
});

test("neither the disk nor the HQ can keep anybody from signing in or out", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const { session, steps } = createSession({
    saveEmail: () => Promise.reject(new Error("ENOSPC")),
    healChatToken: () => Promise.reject(new Error("no HQ")),
  });
  await session.signedIn("ada@x.test", false, ada);
  await session.signedOut();
  expect(await steps()).toEqual(["drop pending", "restored", "clear token"]);
  expect(warn.mock.calls).toEqual([
    ["[km] saving the account's e-mail failed:", "ENOSPC"],
    ["[km] chat token repair failed:", "no HQ"],
    ["[km] saving the account's e-mail failed:", "ENOSPC"],
  ]);
});
