import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type AccountFlow, createAccountFlow } from "./account-flow.ts";
import type { AccountClerk, AccountSdk, SdkUser } from "./account-sdk.ts";

const accepted = async () => ({ error: null });
const refused = (code: string) => async () => ({ error: { errors: [{ code }] } });
const silence = () => new Promise<never>(() => {});

const user = (email: string, organizations: string[] = ["org-1"]): SdkUser => ({
  id: email,
  primaryEmailAddress: { emailAddress: email },
  emailAddresses: [{ emailAddress: email }],
  organizationMemberships: organizations.map((id) => ({ organization: { id } })),
  reload: async () => {},
});

/** The SDK, with an account service that accepts everything unless a test says otherwise. */
let clerk: { -readonly [Key in keyof AccountClerk]: AccountClerk[Key] };
let signIn: { -readonly [Key in keyof AccountSdk["signIn"]]: AccountSdk["signIn"][Key] };
let signUp: { -readonly [Key in keyof AccountSdk["signUp"]]: AccountSdk["signUp"][Key] };
let browserReturns: PromiseWithResolvers<void>;
const reopenBrowser = vi.fn();
const dropCalls = vi.fn();
let lateLoad: Promise<void> | undefined;
let flow: AccountFlow;
const reported: unknown[][] = [];

const flush = () => vi.advanceTimersByTimeAsync(0);
const state = () => flow.state.getState();

function openFlow() {
  flow = createAccountFlow({
    sdk: { clerk, signIn, signUp },
    redirectUrl: "orvanta://renderer/",
    finishLateLoad: () => lateLoad,
    dropCalls,
    reopenBrowser,
    reportSignIn: (...report) => void reported.push(report),
  });
}

/** The service made a session; the page tells the flow so. */
async function sessionAppears(email: string, id = "session-1") {
  Object.assign(clerk, { user: user(email), session: { id } });
  flow.sessionChanged();
  await flush();
}

beforeEach(() => {
  vi.useFakeTimers();
  reported.length = 0;
  lateLoad = undefined;
  browserReturns = Promise.withResolvers();
  signIn = {
    status: "complete",
    isTransferable: false,
    createdSessionId: "session-1",
    create: accepted,
    emailCode: { sendCode: accepted, verifyCode: accepted },
    reset: accepted,
    finalize: async () => {
      Object.assign(clerk, { user: user("ada@x.test"), session: { id: "session-1" } });
      return { error: null };
    },
  };
  signUp = {
    id: "sign-up-1",
    status: "complete",
    missingFields: [],
    emailAddress: null,
    createdSessionId: "session-1",
    create: accepted,
    verifications: { sendEmailCode: accepted, verifyEmailCode: accepted },
    password: accepted,
    finalize: signIn.finalize,
  };
  clerk = {
    client: {
      signedInSessions: [],
      reload: async () => {},
      signIn: {
        status: null,
        firstFactorVerification: {
          status: null,
          externalVerificationRedirectURL: new URL("https://accounts.test/"),
        },
        authenticateWithRedirect: vi.fn(() => browserReturns.promise),
      },
      signUp: { id: "sign-up-1", status: null, missingFields: [], emailAddress: null },
    },
    setActive: vi.fn(async ({ organization: id }) => {
      clerk.organization = { id };
    }),
    createOrganization: vi.fn(async () => ({ id: "org-new" })),
    signOut: vi.fn(async () => {
      Object.assign(clerk, { user: null, session: null, organization: null });
    }),
  };
  openFlow();
});
afterEach(() => vi.useRealTimers());

test("a code leads to a reported sign-in with an organisation", async () => {
  await flow.actions.startEmail("  Ada@x.test ");
  expect(state()).toMatchObject({ step: "code", email: "Ada@x.test", busy: false });

  signIn.emailCode.verifyCode = refused("form_code_incorrect");
  await flow.actions.verifyCode("000000");
  expect(state()).toMatchObject({
    step: "code",
    error: "That code is not right. Check your email and try again.",
  });

  signIn.emailCode.verifyCode = accepted;
  await flow.actions.verifyCode("123456");
  expect(state()).toMatchObject({ step: "done", fresh: true, error: null });
  expect(reported).toEqual([["ada@x.test", { sessionId: "session-1", orgId: "org-1" }]]);
});

test("a code counts for the sign-in it was mailed for, whatever else is answered late", async () => {
  await flow.actions.startEmail("ada@x.test");
  const verifyCode = refused("resource_not_found");
  flow.update({
    clerk,
    signIn: { ...signIn, emailCode: { ...signIn.emailCode, verifyCode } },
    signUp,
  });
  await flow.actions.verifyCode("123456");
  expect(state().step).toBe("done");
});

test("a session that was there at the launch is accepted and not reported again", async () => {
  await sessionAppears("ada@x.test");
  expect(state()).toMatchObject({ step: "done", fresh: false });
  expect(reported).toEqual([]);
});

test("a session that was left without the service is ended before the next sign-in", async () => {
  clerk.client = clerk.client && { ...clerk.client, signedInSessions: [{}] };
  const create = vi.spyOn(signIn, "create");
  await flow.actions.startEmail("ada@x.test");
  expect(clerk.signOut).toHaveBeenCalledBefore(create);
  const ended = Promise.withResolvers<void>();
  clerk.signOut = vi.fn(() => ended.promise);
  flow.actions.startSso("google");
  await flush();
  expect(clerk.signOut).toHaveBeenCalledOnce();
  // By then the user has changed his mind.
  flow.actions.backToEmail();
  ended.resolve();
  await flush();
  expect(clerk.client?.signIn.authenticateWithRedirect).not.toHaveBeenCalled();
  expect(state()).toMatchObject({ step: "email", ssoBlockedUntil: null });
});

test("a session whose token is gone keeps nobody from signing in", async () => {
  clerk.client = clerk.client && { ...clerk.client, signedInSessions: [{}] };
  clerk.signOut = () => Promise.reject({ errors: [{ code: "signed_out" }] });
  await flow.actions.startEmail("ada@x.test");
  expect(state()).toMatchObject({ step: "code", error: null });
});

test("a session whose beginning was never told is ended before the next sign-in", async () => {
  const signedInSessions: object[] = [];
  const reload = async () => signedInSessions.push({});
  clerk.client = clerk.client && { ...clerk.client, signedInSessions, reload };
  vi.spyOn(signIn, "create").mockImplementationOnce(refused("session_exists"));
  await flow.actions.startEmail("ada@x.test");
  expect(clerk.signOut).toHaveBeenCalledOnce();
  expect(state()).toMatchObject({ step: "code", error: null });
});

test("after a start without the service, nothing is asked of it before the SDK has loaded", async () => {
  const create = vi.spyOn(signIn, "create");
  lateLoad = Promise.reject(new TypeError("Failed to fetch"));
  await flow.actions.startSso("google");
  expect(state()).toMatchObject({ step: "email", error: expect.stringContaining("not reach") });

  const load = Promise.withResolvers<void>();
  lateLoad = load.promise;
  const started = flow.actions.startEmail("ada@x.test");
  await flush();
  expect(state()).toMatchObject({ busy: true, error: null });
  expect(create).not.toHaveBeenCalled();
  load.resolve();
  await started;
  expect(state()).toMatchObject({ step: "code", busy: false });
});

test("a session that the late load brings back makes the sign-in needless", async () => {
  lateLoad = sessionAppears("ada@x.test");
  await flow.actions.startEmail("bob@x.test");
  expect(state()).toMatchObject({ step: "done", fresh: false });
  expect(clerk.signOut).not.toHaveBeenCalled();
});

test("a silent service says so after 20 seconds, and its late answer changes nothing", async () => {
  await flow.actions.startEmail("ada@x.test");
  signIn.emailCode.verifyCode = silence;
  const verified = flow.actions.verifyCode("123456");
  await vi.advanceTimersByTimeAsync(19_999);
  expect(state()).toMatchObject({ busy: true, error: null });
  await vi.advanceTimersByTimeAsync(1);
  await verified;
  expect(state()).toMatchObject({
    step: "code",
    busy: false,
    error:
      "orvanta did not get an answer from the sign-in service. Check your connection, then try again.",
  });
});

test.each([
  ["needs_second_factor", "Your account needs an extra check."],
  ["needs_new_password", "Something went wrong. Try again."],
])("a sign-in that ends as %s can't go on here", async (status, message) => {
  await flow.actions.startEmail("ada@x.test");
  signIn.status = status;
  await flow.actions.verifyCode("123456");
  expect(state().step).toBe("error");
  expect(state().error).toContain(message);
  flow.actions.retry();
  expect(state()).toMatchObject({ step: "email", error: null });
});

test("a new account sets its password, but not for a sign-up that was replaced", async () => {
  signIn.create = refused("form_identifier_not_found");
  await flow.actions.startEmail("ada@x.test");
  Object.assign(signUp, { status: "missing_requirements", missingFields: ["password"] });
  await flow.actions.verifyCode("123456");
  expect(state().step).toBe("password");

  signUp.password = refused("form_password_pwned");
  await flow.actions.submitPassword("password");
  expect(state()).toMatchObject({ step: "password", error: expect.stringContaining("leaked") });

  signUp.id = "sign-up-2";
  await flow.actions.submitPassword("long enough");
  expect(state()).toMatchObject({
    step: "error",
    error: "Your sign-in changed. Try again to continue with your account.",
  });
});

test.each([
  [1, "is not left meanwhile"],
  [0, "is left meanwhile"],
])("the browser opens %i times for a click before the SDK has loaded that %s", async (times) => {
  const { client } = clerk;
  clerk.client = undefined;
  flow.actions.startSso("google");
  await flush();
  expect(state()).toMatchObject({ step: "browser", error: null });
  if (times === 0) flow.actions.backToEmail();
  clerk.client = client;
  flow.update({ clerk, signIn, signUp });
  await flush();
  expect(client?.signIn.authenticateWithRedirect).toHaveBeenCalledTimes(times);
});

test("a session that nobody asked for is signed out again", async () => {
  await flow.actions.startEmail("ada@x.test");
  await sessionAppears("bob@x.test");
  expect(clerk.signOut).toHaveBeenCalledWith(expect.any(Function), { sessionId: "session-1" });
  expect(state().step).toBe("code");
});

test("a browser sign-in that comes back after it was left changes nothing", async () => {
  flow.actions.startSso("google");
  expect(state()).toMatchObject({ step: "browser", provider: "google" });
  flow.actions.startSso("google");
  expect(reopenBrowser).toHaveBeenCalledExactlyOnceWith("https://accounts.test/");
  await vi.advanceTimersByTimeAsync(30_000);
  expect(clerk.client?.signIn.authenticateWithRedirect).toHaveBeenCalledOnce();
  flow.actions.backToEmail();
  expect(state()).toMatchObject({ step: "email", ssoBlockedUntil: Date.now() + 152_000 });
  await flow.actions.startSso("apple");
  expect(state().step).toBe("email");
  expect(reopenBrowser).toHaveBeenCalledOnce();

  browserReturns.resolve();
  await sessionAppears("ada@x.test");
  expect(clerk.signOut).toHaveBeenCalled();
  expect(state()).toMatchObject({ step: "email", ssoBlockedUntil: null });
  flow.actions.startSso("apple");
  expect(state().step).toBe("browser");
});

test("a browser sign-in that is left before its browser opens can begin anew at once", async () => {
  dropCalls.mockImplementationOnce(() => browserReturns.reject(new Error("aborted")));
  flow.actions.startSso("google");
  await flush();
  flow.actions.backToEmail();
  await flush();
  expect(state()).toMatchObject({ step: "email", error: null, ssoBlockedUntil: null });
});

test("a browser sign-in that is left while it is being finished ends before the next begins", async () => {
  clerk.setActive = silence;
  flow.actions.startSso("google");
  await flush();
  browserReturns.resolve();
  await sessionAppears("ada@x.test");

  // The service opens no session beside another.
  const signedOut = Promise.withResolvers<void>();
  clerk.signOut = () => signedOut.promise;
  flow.actions.backToEmail();
  flow.actions.startSso("google");
  await flush();
  expect(clerk.client?.signIn.authenticateWithRedirect).toHaveBeenCalledTimes(1);
  signedOut.resolve();
  await flush();
  expect(clerk.client?.signIn.authenticateWithRedirect).toHaveBeenCalledTimes(2);
});

test.each([
  ["signIn", { status: "needs_second_factor" }, "an extra check"],
  ["signUp", { status: "missing_requirements", missingFields: ["first_name"] }, "more details"],
  ["signIn", { status: "needs_new_password" }, "Something went wrong"],
] as const)("a browser that came back with a %s of %o", async (resource, left, needed) => {
  Object.assign(clerk.client?.[resource] ?? {}, left);
  browserReturns.resolve();
  await flow.actions.startSso("google");
  expect(state()).toMatchObject({ step: "error", error: expect.stringContaining(needed) });
});

test.each([
  ["OAuth flow is already pending", { step: "browser", ssoStillOpen: true }],
  ["OAuth callback timed out", { step: "error", error: expect.stringContaining("3 minutes") }],
  [
    "Error invoking remote method 'clerk:oauth-transport:open': Error: Failed to open",
    { step: "email", error: expect.stringMatching(/^No browser opened/) },
  ],
  ["The user closed it", { step: "email", error: "Something went wrong. Try again." }],
])("a browser sign-in that fails with '%s'", async (message, expected) => {
  const ended = flow.actions.startSso("google");
  browserReturns.reject(new Error(message));
  await ended;
  expect(state()).toMatchObject(expected);
});

test("a browser that never comes back is given up after 3 minutes", async () => {
  flow.actions.startSso("google");
  await vi.advanceTimersByTimeAsync(180_000);
  expect(state()).toMatchObject({ step: "error", error: expect.stringContaining("3 minutes") });
});

test("of two organisations that a repeated request made, the one counts that later sign-ins take", async () => {
  clerk.createOrganization = vi.fn(async () => {
    Object.assign(clerk, { user: user("ada@x.test", ["org-first", "org-new"]) });
    return { id: "org-new" };
  });
  Object.assign(clerk, { user: user("ada@x.test", []), session: { id: "session-1" } });
  flow.sessionChanged();
  await flush();
  expect(state().step).toBe("done");
  expect(clerk.setActive).toHaveBeenCalledWith({ organization: "org-first" });
});

test("a second try uses the organisation that the first one made, however late", async () => {
  const late = Promise.withResolvers<{ id: string }>();
  clerk.createOrganization = vi.fn(() => late.promise);
  Object.assign(clerk, { user: user("ada@x.test", []), session: { id: "session-1" } });
  flow.sessionChanged();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(state()).toMatchObject({
    step: "error",
    error: expect.stringContaining("did not get an answer"),
  });

  late.resolve({ id: "org-new" });
  await flush();
  const { setActive } = clerk;
  clerk.setActive = async () => {
    throw new TypeError("Failed to fetch");
  };
  flow.actions.retry();
  await flush();
  expect(state()).toMatchObject({
    step: "error",
    error: "We could not reach orvanta. Check your connection, then try again.",
  });

  clerk.setActive = setActive;
  flow.actions.retry();
  await flush();
  expect(state().step).toBe("done");
  expect(clerk.createOrganization).toHaveBeenCalledOnce();
  expect(clerk.setActive).toHaveBeenCalledWith({ organization: "org-new" });
});

test("a second try finds the organisation that the first one made, though its answer was lost", async () => {
  clerk.createOrganization = vi.fn(async () => {
    throw new TypeError("Failed to fetch");
  });
  const reload = async () => Object.assign(clerk, { user: user("ada@x.test", ["org-lost"]) });
  Object.assign(clerk, { user: { ...user("ada@x.test", []), reload }, session: { id: "s-1" } });
  flow.sessionChanged();
  await flush();
  expect(state().step).toBe("error");
  flow.actions.retry();
  await flush();
  expect(state().step).toBe("done");
  expect(clerk.createOrganization).toHaveBeenCalledOnce();
  expect(clerk.setActive).toHaveBeenCalledWith({ organization: "org-lost" });
});
