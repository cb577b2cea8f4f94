// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import type { SetupFacts, SetupStatus } from "../../shared/setup.ts";
import { isTyping } from "../hands/typing.ts";
import { useUIStore } from "../lib/ui-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { after, openWindow } from "../testing/open-window.tsx";

/**
 * Loaded but not signed in ends the check of the account at once, so a ready HQ is shown without
 * asking for `setupFacts`.
 */
const signedOut = { isLoaded: true, isSignedIn: false, userId: null, orgId: null };
/**
 * With a user and an organisation the check does ask for `setupFacts`, and compares `userId` with
 * the owner stored at an earlier start.
 */
const ada = { isLoaded: true, isSignedIn: true, userId: "ada", orgId: "o1" };

/**
 * Hoisted because `vi.mock` is moved above the other declarations. The mocks read it at each draw,
 * so a test can change the account or make the chat fail while the window is open.
 */
const page = vi.hoisted(() => ({ account: {}, chatFails: false }));
vi.mock("../account/use-account-auth.ts", () => ({
  useAccountAuth: () => page.account,
  useAccountEmail: () => undefined,
}));
vi.mock("../chat/chat.tsx", () => ({
  Chat() {
    // The second line must not reach the screen: the test of a failing screen matches the reason
    // up to the line break.
    if (page.chatFails) throw new Error("No such bubble\nwith details");
    return "The chat";
  },
}));

// The screens of the set-up are loaded when one is first shown, which no faked time hurries.
beforeAll(async () => {
  vi.useFakeTimers();
  page.account = signedOut;
  // A gateway that failed leads to one of those screens, which starts their import.
  await openWindow({ setupStatus: async () => ({ state: "gateway-failed", error: "" }) });
  await act(() => vi.dynamicImportSettled());
  cleanup();
});
beforeEach(() => {
  vi.useFakeTimers();
  page.account = signedOut;
  page.chatFails = false;
});
afterEach(() => {
  cleanup();
  // What one window stored, such as the owner of the HQ, would let the account check of the next
  // test pass before it began.
  localStorage.clear();
  vi.useRealTimers();
});

/**
 * Without `isOwnerUnknown` the owner counts as known, so the check ends with this answer and
 * doesn't ask again by itself.
 */
const othersHq = { signedIn: true, setupCompleted: true, otherAccountHq: true } as SetupFacts;

/**
 * A text may stand in several places, hence the queries for all. A string has to match the whole
 * text of an element, a pattern only a part of it.
 */
const shows = (text: string | RegExp) => expect(screen.queryAllByText(text)).not.toHaveLength(0);
const hides = (text: string | RegExp) => expect(screen.queryAllByText(text)).toHaveLength(0);

test("someone signed out works at once; only a locked store interrupts", async () => {
  let status: SetupStatus = { state: "ready" };
  const bridge = await openWindow({ setupStatus: async () => status });
  shows("The chat");
  // The last wish that was sent for the companion, or undefined before the first.
  const companion = () =>
    bridge.calls.findLast(([method]) => method === "companionSetVisible")?.[1];
  act(() => useUIStore.getState().setCompanionVisible(true));
  expect(companion()).toBe(true);

  // The event makes the window ask again, but a pushed answer replaces "ready" only when it is
  // "store-locked", so this failure changes nothing on the screen.
  status = { state: "gateway-failed", error: "It broke." };
  bridge.emit("onSetupChanged");
  await after(0);
  shows("The chat");
  expect(companion()).toBe(true);

  status = { state: "store-locked", reason: "damaged" };
  bridge.emit("onSetupChanged");
  await after(0);
  hides("The chat");
  shows(/The file is damaged/);
  // Nobody switched the companion off in between; the loss of the shell is what withdraws it.
  expect(companion()).toBe(false);
});

test.each([
  [{ state: "ready" }, true],
  [{ state: "gateway-failed", error: "" }, false],
] as const)(
  "after a reload of the page that leads to %j, its companion stays: %s",
  async (...row) => {
    const [status, stays] = row;
    const { calls } = await openWindow({
      setupStatus: async () => status,
      // Read before the page is drawn, as the preferences are.
      async draftsRead() {
        useUIStore.getState().setCompanionVisible(true);
        return { hq: "", drafts: {} };
      },
    });
    const wishes = calls.filter(([method]) => method === "companionSetVisible");
    // Exactly one call: a companion that is sent away and fetched back, or the reverse, would fail
    // here even if the last wish were right.
    expect(wishes).toEqual([["companionSetVisible", stays]]);
  },
);

test("the HQ of another account is never shown, and keeps nobody from one elsewhere", async () => {
  page.account = ada;
  // With "relay" the HQ in use is not this computer's own, so `otherAccountHq` has no effect; it
  // counts only together with "local".
  let mode: GatewayConnectionProfile["mode"] = "relay";
  const bridge = await openWindow({
    setupFacts: async () => othersHq,
    gatewayConnectionGet: async () => ({
      profile: { mode },
      hasRemoteSecrets: true,
      health: "healthy",
    }),
  });
  shows("The chat");
  mode = "local";
  // A switch runs the check again. Now both conditions hold, and the window turns from the chat to
  // the set-up.
  bridge.emit("onHqSwitched");
  await after(10);
  hides("The chat");
  shows(/belongs to a different orvanta account/);
});

test("the check of the account holds the window up for three seconds at most", async () => {
  page.account = ada;
  // Held back, so that only the time limit can end the wait.
  const facts = Promise.withResolvers<SetupFacts>();
  await openWindow({ setupFacts: () => facts.promise });
  await after(2_900);
  hides("The chat");
  // 2,900 + 100 = 3,000 ms, which is the limit: the check counts as done although no answer has
  // come.
  await after(100);
  shows("The chat");

  // The limit ends the wait, not the check, so an answer that comes after it still takes the HQ
  // off the screen.
  facts.resolve(othersHq);
  await after(0);
  shows(/belongs to a different orvanta account/);
});

test("the HQ that was one's own at the last start is shown before the account answers", async () => {
  page.account = ada;
  // The answer that this HQ is the user's own is what makes the check store "ada" as its owner.
  const own = { ...othersHq, otherAccountHq: false };
  await openWindow({ setupFacts: async () => own });
  shows("The chat");
  // Closes the window but keeps what it stored, so the next one is like a second start.
  cleanup();

  const facts = Promise.withResolvers<SetupFacts>();
  await openWindow({ setupFacts: () => facts.promise });
  // The stored owner lets the check count as done from the first draw, while the facts are still
  // on their way.
  shows("The chat");
  facts.resolve(othersHq);
  await after(0);
  shows(/belongs to a different orvanta account/);
  cleanup();

  // The answer before this one removed the stored owner, so this window has to wait again, here
  // for facts that never come.
  await openWindow({ setupFacts: () => new Promise(() => {}) });
  hides("The chat");
});

test("whose HQ it is, is asked again until the account can tell", async () => {
  page.account = ada;
  // While the owner is unknown nothing is stored, and the next question is planned 10,000 ms after
  // the answer.
  let facts = { ...othersHq, otherAccountHq: false, isOwnerUnknown: true };
  await openWindow({ setupFacts: async () => facts });
  // Well past the limit of three seconds, so the chat is there. The questions fall at about 0, 10
  // and 20 seconds; the third is still to come.
  await after(15_000);
  shows("The chat");
  // Now the account can tell, and `othersHq` says that the HQ is somebody else's. The 10 seconds
  // that follow lead to 25, past the third question.
  facts = { ...othersHq, isOwnerUnknown: false };
  await after(10_000);
  shows(/belongs to a different orvanta account/);
});

test("an HQ that did not start is tried again until it runs", async () => {
  const start = vi
    .fn<() => Promise<void>>()
    .mockRejectedValueOnce(new Error("The port is taken."))
    .mockResolvedValue();
  // Used up in order: one failure for the opening, one after the first start that succeeds, and
  // "ready" from then on.
  const setupStatus = vi
    .fn<() => Promise<SetupStatus>>(async () => ({ state: "ready" }))
    .mockResolvedValueOnce({ state: "gateway-failed", error: "It broke." })
    .mockResolvedValueOnce({ state: "gateway-failed", error: "It broke again." });
  await openWindow({
    setupStatus,
    setupEnsureGateway: start,
  });
  shows("Reason: It broke.");
  // This start is refused, and its own error is the reason shown. The status isn't asked for here,
  // so "It broke again." is left for the next press.
  act(() => screen.getByText("Try again").click());
  await after(0);
  shows("Reason: The port is taken.");
  act(() => screen.getByText("Try again").click());
  await after(0);
  shows("Reason: It broke again.");
  act(() => screen.getByText("Try again").click());
  await after(0);
  shows("The chat");
});

test("whoever goes on in the set-up hears there what failed meanwhile, and not later", async () => {
  await openWindow({ setupStatus: async () => ({ state: "gateway-failed", error: "" }) });
  act(() => useUndoToastStore.getState().show("The key was refused."));
  shows("The key was refused.");
  await after(10_000);
  // Gone from the store and not just from the screen, or it would come up once more when the shell
  // is drawn.
  expect(useUndoToastStore.getState().toast).toBeNull();
});

test("whoever takes an HQ on a server in the middle of the set-up works with it", async () => {
  let status: SetupStatus = { state: "needs-setup" };
  const profile = { mode: "relay" } as const;
  await openWindow({
    setupStatus: async () => status,
    setupFacts: async () => othersHq,
    gatewayDeployment: async () => ({ name: "vps-1", state: "ready" }),
    gatewayUseDeployed: async () => ({ profile, hasRemoteSecrets: true, health: "healthy" }),
    async setupCompleteLater() {
      // Ready from the moment that the set-up is put off; if the status still said "needs-setup",
      // a later question would lead back into it.
      status = { state: "ready" };
    },
  });
  hides("The chat");
  act(() => screen.getByText("Use it").click());
  await after(10);
  shows("The chat");
});

test("a late answer about an HQ that came and went interrupts nobody who works by then", async () => {
  // The first question gets a failure, the second hangs on `late`, and the one after "Try again"
  // gets "ready" and opens the chat.
  const late = Promise.withResolvers<SetupStatus>();
  const failed = { state: "gateway-failed", error: "It broke." } as const;
  const setupStatus = vi
    .fn<() => Promise<SetupStatus>>(async () => ({ state: "ready" }))
    .mockResolvedValueOnce(failed)
    .mockReturnValueOnce(late.promise);
  const { emit } = await openWindow({ setupStatus, setupEnsureGateway: async () => {} });
  emit("gatewayOnStatus", "healthy");
  act(() => screen.getByText("Try again").click());
  await after(0);
  shows("The chat");
  // This answers a question older than the one that opened the chat. If `ask` didn't drop it, the
  // failure would replace "ready", as it wasn't pushed.
  await act(async () => late.resolve(failed));
  await after(0);
  shows("The chat");
});

test("agents that a busy HQ did not list appear once it is healthy", async () => {
  const agentsList = vi.fn(async () => []).mockRejectedValueOnce(new Error("timed out"));
  const bridge = await openWindow({ agentsList });
  shows("Agents did not load.");
  // This must not lead to a new question: the second answer would be a list, and the message would
  // be gone too early.
  bridge.emit("gatewayOnStatus", "unhealthy");
  await after(0);
  shows("Agents did not load.");
  bridge.emit("gatewayOnStatus", "healthy");
  await after(0);
  hides("Agents did not load.");
  // The list is there by now, so the same status again asks for nothing. The two calls are the
  // failed one and its repeat.
  bridge.emit("gatewayOnStatus", "healthy");
  expect(agentsList).toHaveBeenCalledTimes(2);
});

test("agents that a busy HQ did not list are asked for again unnoticed while it stays healthy", async () => {
  // The first call gets `tooLate`, later ones get `again`. Both are settled by hand, so the test
  // can look at the time between them.
  const [tooLate, again] = [Promise.withResolvers<[]>(), Promise.withResolvers<[]>()];
  const agentsList = vi.fn(() => again.promise).mockReturnValueOnce(tooLate.promise);
  await openWindow({ agentsList, gatewayGetStatus: async () => "healthy" });
  tooLate.reject(new Error("timed out"));
  await after(0);
  shows("Agents did not load.");
  // No change of status prompts the repeat this time; the passing of time alone does, within these
  // 10 seconds.
  await after(10_000);
  expect(agentsList).toHaveBeenCalledTimes(2);
  // What lies below would move up, and down again.
  shows("Agents did not load.");
  again.resolve([]);
  await after(0);
  hides("Agents did not load.");
});

// An address that names something of one HQ, an agent or a messaging app, is left for one without
// it. A page that names nothing of the kind stays open.
test.each([
  ["/agents/a1", "/chat"],
  ["/settings/messaging-apps/family", "/settings/messaging-apps"],
  ["/settings/chat", "/settings/chat"],
])("another HQ takes the window from %s to %s", async (from, to) => {
  const { history, emit } = await openWindow();
  act(() => history.push(from));
  // Real imports don't follow the faked clock, so they are awaited for the screen that is left and
  // again for the one that the switch leads to.
  await act(() => vi.dynamicImportSettled());
  act(() => emit("onHqSwitched"));
  await act(() => vi.dynamicImportSettled());
  await after(10);
  expect(history.location.pathname).toBe(to);
});

test("a slow disk doesn't hold up another HQ, nor close the chat that is opened there first", async () => {
  let isSlow = false;
  const { history, emit } = await openWindow({
    async draftsRead() {
      if (isSlow) await new Promise((resolve) => setTimeout(resolve, 500));
      return { hq: "", drafts: {} };
    },
  });
  // From here on a read takes 500 ms, far more than the 10 ms that the window gets before the user
  // opens a chat.
  isSlow = true;
  act(() => emit("onHqSwitched"));
  await after(10);
  act(() => history.push("/chat?agentId=a1"));
  // Well past the 500 ms: a window that waited for the read would change its address only now, and
  // take the user out of the chat just opened.
  await after(1000);
  expect(history.location.href).toBe("/chat?agentId=a1");
});

test("whoever chooses from the menu bar in the middle of a sentence has gone on, as with a click", async () => {
  const bridge = await openWindow({ setupStatus: async () => ({ state: "ready" }) });
  // An input event is what counts as typing. The check below makes sure that the command really
  // arrives in that state.
  fireEvent.input(document.body);
  expect(isTyping()).toBe(true);
  act(() => bridge.emit("onShortcutCommand", "toggle-sidebar"));
  expect(isTyping()).toBe(false);
});

test("a screen that fails leaves the rest of the window alone", async () => {
  // React and the router tell of the failure too.
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "warn").mockImplementation(() => {});
  page.chatFails = true;
  const reportError = vi.fn(async () => {});
  await openWindow({ reportError });
  shows("This screen stopped working");
  shows("Reason: No such bubble");
  expect(screen.getByRole("navigation", { name: "Main" })).toBeTruthy();
  // The message is for the screen alone. Wherever it were put into a report, it would turn up in
  // the serialised arguments.
  expect(JSON.stringify(reportError.mock.calls)).not.toContain("bubble");

  // The flag is read at each draw, so the retry finds a chat that works.
  page.chatFails = false;
  act(() => screen.getByText("Try again").click());
  await after(10);
  shows("The chat");
});

test("a part of the sidebar that fails leaves its other parts, and comes back", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  // A name that is an object can't be drawn, so the list of agents throws. The answers after this
  // one are empty lists.
  const agentsList = vi
    .fn(async () => [] as AgentRecord[])
    .mockResolvedValueOnce([{ id: "odd", name: {} } as never]);
  const { emit } = await openWindow({ agentsList });
  shows("This part stopped working.");
  shows("The chat");
  // This link is in the sidebar too, but outside the part that failed.
  expect(screen.getByRole("link", { name: "Settings" })).toBeTruthy();

  // Has the agents fetched again before the retry, which would otherwise meet the same odd record
  // and fail once more.
  emit("onGatewayEvent", "agent:registered", "");
  await after(10);
  act(() => screen.getByText("Try again").click());
  hides("This part stopped working.");
  expect(screen.getByRole("list", { name: "Agents" })).toBeTruthy();
});
