// @vitest-environment happy-dom
import { cleanup, render } from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { AccountSessionReporter } from "./account-session-reporter.tsx";
import { AccountTokenResponder } from "./account-token-responder.tsx";
import { SdkAccount } from "./sdk-account.tsx";
import { userSignOut } from "./user-sign-out.ts";

/**
 * What the SDK's useAuth reports; tests change single fields of these two to play a new session or
 * organisation.
 */
const signedOut = { isLoaded: true, isSignedIn: false, userId: null, sessionId: null, orgId: null };
const ada = { isLoaded: true, isSignedIn: true, userId: "ada", sessionId: "s1", orgId: "o1" };

/**
 * vi.mock is moved above the imports, so the object its factory uses must be hoisted too.
 */
const sdk = vi.hoisted(() => ({
  auth: {},
  email: undefined as string | undefined,
  getToken: async (_options?: { skipCache?: boolean }): Promise<string | null> => null,
  signOut: vi.fn(async () => {}),
  setActive: vi.fn(async () => {}),
}));
vi.mock("@clerk/electron/react", () => ({
  // Read at each render, so a test changes sdk and renders again to make the SDK report something
  // else.
  useAuth: () => ({ ...sdk.auth, getToken: sdk.getToken, signOut: sdk.signOut }),
  useClerk: () => ({ setActive: sdk.setActive }),
  useUser: () => ({ user: { primaryEmailAddress: { emailAddress: sdk.email } } }),
}));

/**
 * Calls to the bridge in their order, each with its name first, so tests can check sequence as
 * well as content.
 */
const sent: unknown[][] = [];
const send =
  (name: string) =>
  async (...args: unknown[]) =>
    void sent.push([name, ...args]);
let askForToken: (id: string) => void;

beforeEach(() => {
  localStorage.clear();
  sent.length = 0;
  sdk.email = "ada@x.test";
  sdk.getToken = async () => "token";
  vi.stubGlobal("api", {
    accountKey: "pk_live_key",
    // Keeps the callback registered last. StrictMode runs effects twice on mount in development,
    // so there may be more than one registration.
    onAccountTokenRequest: (callback: typeof askForToken) => {
      askForToken = callback;
      return () => {};
    },
    accountTokenResponse: send("token"),
    accountTokenChanged: send("changed"),
    accountSignedIn: send("signed in"),
    accountSignedOut: send("signed out"),
  });
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

function openPage(auth: object) {
  sdk.auth = auth;
  // A new element each time, as React may skip rendering when it is handed the same one again.
  const page = () => (
    <StrictMode>
      <SdkAccount>
        <AccountTokenResponder />
        <AccountSessionReporter />
      </SdkAccount>
    </StrictMode>
  );
  const { rerender } = render(page());
  return (next: object) => {
    sdk.auth = next;
    rerender(page());
  };
}

const sentSoFar = async () => {
  // The timer lets promise callbacks that are already due run first. Then splice empties the list,
  // so each check sees only what came since the last one.
  await new Promise((resolve) => setTimeout(resolve));
  return sent.splice(0);
};

test("a restored sign-in is reported once, when all of it is known", async () => {
  sdk.email = undefined;
  const change = openPage({ isLoaded: false });
  askForToken("r1");
  // Before the SDK has loaded, a request is answered at once with null instead of being left open.
  expect(await sentSoFar()).toEqual([["token", "r1", null]]);
  change(ada);
  // The session is known but the email address isn't, so the report waits.
  expect(await sentSoFar()).toEqual([]);
  sdk.email = "ada@x.test";
  change(ada);
  expect(await sentSoFar()).toEqual([
    ["signed in", "ada@x.test", false, { sessionId: "s1", orgId: "o1" }],
  ]);
  askForToken("r2");
  expect(await sentSoFar()).toEqual([["token", "r2", "token"]]);
});

test("another organisation is reported before the next token, and not as a sign-in", async () => {
  const change = openPage(ada);
  await sentSoFar();
  change({ ...ada, orgId: "o2" });
  // Asked right after the change: the main process must hear of the new organisation before it
  // gets a token that belongs to it.
  askForToken("r1");
  expect(await sentSoFar()).toEqual([
    ["changed", { sessionId: "s1", orgId: "o2" }],
    ["token", "r1", "token"],
  ]);
});

test("only the first token comes from the SDK's cache, which goes by this computer's clock", async () => {
  // The two texts tell whether the token was asked for with skipCache.
  sdk.getToken = async (options) => (options?.skipCache ? "new token" : "token of the start");
  const change = openPage(ada);
  await sentSoFar();
  askForToken("r1");
  askForToken("r2");
  expect(await sentSoFar()).toEqual([
    ["token", "r1", "token of the start"],
    ["token", "r2", "new token"],
  ]);

  change({ ...ada, sessionId: "s2" });
  await sentSoFar();
  const now = performance.now();
  // This is the first request of session s2, yet it comes a minute later and gets a new token, so
  // being first isn't enough for the cache.
  vi.spyOn(performance, "now").mockReturnValue(now + 60_000);
  askForToken("r3");
  expect(await sentSoFar()).toEqual([["token", "r3", "new token"]]);
});

test("a token of a session that ended meanwhile is not handed on", async () => {
  // Holds the token back until the session has changed, so the answer arrives for a session that
  // is no longer current.
  const fetched = Promise.withResolvers<string | null>();
  sdk.getToken = () => fetched.promise;
  const change = openPage(ada);
  askForToken("r1");
  change({ ...ada, sessionId: "s2" });
  fetched.resolve("old token");
  // The request is still answered, with null. Other reports may come along with it, so the list is
  // searched, not compared whole.
  expect(await sentSoFar()).toContainEqual(["token", "r1", null]);
});

test("who has no organisation yet, and so isn't signed in, gives no token", async () => {
  openPage(signedOut);
  askForToken("r1");
  expect(await sentSoFar()).toEqual([["token", "r1", null]]);
});

test("a token that can't be had passes for no sign-out", async () => {
  sdk.getToken = () => Promise.reject(new Error("offline"));
  openPage(ada);
  await sentSoFar();
  askForToken("r1");
  // No answer at all, because null is what someone signed out gives, and being offline must not
  // look like that.
  expect(await sentSoFar()).toEqual([]);
});

test("a sign-out is reported unless the screen that made it has done so", async () => {
  localStorage.setItem("zelk.setup.skipped", '["phone"]');
  localStorage.setItem("orvanta.hq-owner", '"ada"');
  const change = openPage(ada);
  await sentSoFar();
  // While the SDK loads again, nobody is known to be signed out, so nothing is reported until
  // isLoaded returns with isSignedIn false.
  change({ isLoaded: false });
  expect(await sentSoFar()).not.toContainEqual(["signed out"]);
  change(signedOut);
  expect(await sentSoFar()).toContainEqual(["signed out"]);
  // What the browser storage held for this user goes with the sign-out, so the next one doesn't
  // inherit it.
  expect(localStorage.getItem("zelk.setup.skipped")).toBeNull();
  expect(localStorage.getItem("orvanta.hq-owner")).toBeNull();

  change(ada);
  await sentSoFar();
  // Set as if a screen were handling the sign-out itself; the reporter then leaves the report to
  // it, which avoids a second one.
  userSignOut.isPending = true;
  change(signedOut);
  expect(await sentSoFar()).not.toContainEqual(["signed out"]);
});
