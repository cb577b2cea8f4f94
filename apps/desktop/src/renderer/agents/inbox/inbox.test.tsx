// @vitest-environment happy-dom
import {
  createMemoryHistory,
  createRootRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { AutonomyStatus, NeedsYouItem, RoutineRecord } from "../../../shared/work.ts";
import { accepted, bootstrap, done, listOf, storedRun } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { ignoreStrayPresses } from "../../hands/stray-presses.ts";
import { mindWhatGoes } from "../../hands/what-goes.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useNeedsYouStore } from "../../hq-state/needs-you-store.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { answerLost, installFakeBridge } from "../../testing/fake-bridge.ts";
import { TooltipProvider } from "../../ui/tooltip.tsx";
import { limitRaise, usageLine } from "./inbox-words.ts";
import { NeedsYouPage } from "./needs-you-page.tsx";

ignoreStrayPresses(window);
mindWhatGoes(document);
afterEach(cleanup);

const item = (id: string, kind: NeedsYouItem["kind"] = "routine"): NeedsYouItem => ({
  id,
  kind,
  agentId: "a1",
  agentName: "Mira",
  title: id,
  createdAt: "2026-01-05T10:00Z",
  ref: { routineId: id, threadId: id },
});

const load = () => act(useNeedsYouStore.getState().load);
const card = (name: string) => screen.getByRole("listitem", { name });

async function openInbox(answers: Partial<BridgeApi>, address = "/") {
  resetHqStores();
  const bridge = installFakeBridge(answers);
  const router = createRouter({
    routeTree: createRootRoute({ component: NeedsYouPage }),
    history: createMemoryHistory({ initialEntries: [address] }),
  });
  const show = async () => {
    render(<RouterProvider router={router as never} />, { wrapper: TooltipProvider });
    await screen.findByRole("heading", { name: "Needs you" });
  };
  await show();
  return { ...bridge, show };
}

test("unread, unreadable and not offered are told apart, and a failed read keeps the items", async () => {
  const down = () => Promise.reject(answerLost());
  let answer: BridgeApi["needsYouList"] = down;
  await openInbox({ needsYouList: () => answer() });
  screen.getByRole("status", { name: "Loading items" });
  await load();
  screen.getByText("Could not refresh this list. HQ could not do this now.");
  expect(screen.queryByRole("status")).toBeNull();

  answer = async () => null;
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  await screen.findByText("This HQ does not show items that need you yet.");

  const spent = async () => ({ items: [item("Spent", "limit")] });
  answer = spent;
  await load();
  answer = down;
  await load();
  screen.getByRole("alert");
  // Its limit could not be read either.
  fireEvent.click(screen.getByRole("button", { name: "Wait 1 hour" }));
  expect(screen.queryByRole("listitem")).toBeNull();

  // Raised on the agent's page, and used up again.
  answer = async () => ({ items: [] });
  await load();
  answer = spent;
  await load();
  card("Spent");
});

test("a settled card isn't brought back by a late list, and a key that is held or pressed twice settles no second one", async () => {
  const items = [item("One"), item("Two")];
  const late = Promise.withResolvers<{ items: NeedsYouItem[] }>();
  const lists = [{ items }, late.promise];
  const { calls } = await openInbox({
    needsYouList: async () => lists.shift() ?? { items: items.slice(1) },
    routinePatch: async () => ({}) as RoutineRecord,
  });
  await load();
  useNeedsYouStore.getState().load();
  act(() => card("One").focus());
  fireEvent.keyDown(card("One"), { key: "Enter" });
  await expect.poll(() => document.activeElement).toBe(card("Two"));

  for (const repeat of [true, false]) fireEvent.keyDown(card("Two"), { key: "Enter", repeat });
  await act(async () => late.resolve({ items }));
  expect(screen.getAllByRole("listitem")).toEqual([card("Two")]);
  expect(calls.filter(([method]) => method === "routinePatch")).toHaveLength(1);
});

test("a card of which the HQ tells late that it is settled goes all the same", async () => {
  const needsYouList = vi.fn().mockResolvedValue({ items: [item("One", "thread")] });
  await openInbox({ needsYouList, threadAction: () => Promise.reject(answerLost()) });
  await load();
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  needsYouList.mockRejectedValue(new Error("HQ is not reachable."));
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Resume" })));
  await act(() => vi.advanceTimersByTimeAsync(5000));
  needsYouList.mockResolvedValue({ items: [] });
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  expect(screen.queryByRole("listitem")).toBeNull();
});

test("a single routine is run and another resumed, also one that the HQ doesn't list", async () => {
  const schedule = { kind: "once", at: "2026-01-05T08:00Z" };
  const works = Promise.withResolvers<{ items: RoutineRecord[] }>();
  const skipped = { status: "skipped", scheduledFor: "", skipReason: "budget" } as const;
  await openInbox({
    needsYouList: async () => ({ items: [item("Rent"), item("Brief")] }),
    autonomyGet: async () => null,
    goalsList: async () => null,
    routinesList: () => works.promise,
    routineRun: async () => skipped,
  });
  await load();
  const offered = (name: string) =>
    within(card(name))
      .queryAllByRole("button")
      .map(({ textContent }) => textContent);
  // Nobody presses what is about to mean something else.
  expect(offered("Rent")).toEqual([]);
  await act(async () => works.resolve({ items: [{ id: "Rent", schedule } as RoutineRecord] }));
  await expect.poll(() => offered("Rent")).toEqual(["Run now", "Open routine"]);
  expect(offered("Brief")).toEqual(["Resume routine"]);
  await act(async () => fireEvent.click(screen.getByRole("button", { name: "Run now" })));
  await within(card("Rent")).findByText("It did not run: limit reached.");
});

test("a card that is settled elsewhere leaves the focus to the one in its place", async () => {
  const lists = [["One", "Two", "Three"], ["One", "Three"], ["One"]];
  await openInbox({
    needsYouList: async () => ({ items: lists.shift()?.map((id) => item(id)) ?? [] }),
  });
  await load();
  act(() => card("Two").focus());
  for (const next of ["Three", "One"]) {
    await load();
    expect(document.activeElement).toBe(card(next));
  }
});

test("a card that a link led to takes the focus once, not whenever it comes back", async () => {
  const lists = [["One", "Two"], ["Two"], ["One", "Two"]];
  const needsYouList = async () => ({ items: lists.shift()?.map((id) => item(id)) ?? [] });
  await openInbox({ needsYouList }, "/#One");
  await load();
  expect(document.activeElement).toBe(card("One"));
  await load();
  act(() => card("Two").focus());
  await load();
  card("One");
  expect(document.activeElement).toBe(card("Two"));
});

test("a limit that was raised elsewhere is shown as it stands, and never lowered by the card's button", async () => {
  const usage = { usdEstimate: 2.5, noCostTokens: 0 };
  let status = { dailyLimitUsd: 2.5, dailyLimitTokens: 500_000, usage, resetsAt: "" };
  let spent = item("Spent", "limit");
  const { calls, show } = await openInbox({
    needsYouList: async () => ({ items: [spent] }),
    autonomyGet: async () => status as AutonomyStatus,
    autonomyPatch: () => new Promise(() => {}),
  });
  await load();
  await screen.findByRole("button", { name: "Raise to USD 5" });
  // Raised on the phone and reached again, while nobody saw the page.
  status = { ...status, dailyLimitUsd: 5, usage: { ...usage, usdEstimate: 5 } };
  spent = { ...spent, createdAt: "2026-01-05T12:00Z" };
  await load();
  const raise = await screen.findByRole("button", { name: "Raise to USD 10" });
  status = { ...status, dailyLimitUsd: 50 };
  await act(async () => fireEvent.click(raise));
  await expect
    .poll(() => calls.filter(([method]) => method === "autonomyPatch"))
    .toEqual([["autonomyPatch", "a1", { dailyLimitUsd: 50 }]]);

  // The HQ has raised it, and the answer is on its way.
  cleanup();
  await show();
  const again = await screen.findByRole<HTMLButtonElement>("button", { name: "Raise to USD 100" });
  expect(again.disabled).toBe(true);
});

/** The page is as high as it needs to be. */
class EverythingInView {
  readonly #tell: (entries: { isIntersecting: boolean }[]) => void;
  constructor(tell: (entries: { isIntersecting: boolean }[]) => void) {
    this.#tell = tell;
  }
  observe = () => this.#tell([{ isIntersecting: true }]);
  disconnect = () => {};
}

test("a question in an old chat can be answered, as soon as nothing runs there", async () => {
  vi.stubGlobal("IntersectionObserver", EverythingInView);
  const [user, reply] = storedRun("r1", 0);
  const options = ["A table", "A text"].map((label) => ({ label, description: "" }));
  const input = {
    questions: [{ question: "Which?", header: "Form", options, multiSelect: false }],
  };
  const call = { type: "tool_use_start", id: "q1", name: "ask_user_question", input };
  const messages = [user, { ...reply, content: { type: "assistant" as const, events: [call] } }];
  const busy = { status: "running", activeTurnId: "r2" } as const;
  const { calls } = await openInbox({
    needsYouList: async () => ({
      items: [{ ...item("Which?", "question"), conversationId: "c1", ref: { toolCallId: "q1" } }],
    }),
    chatListConversations: async () => listOf([], "older"),
    chatGetInitialState: async () => bootstrap({ messages }, busy),
    chatSubscribeConversation: async () => {},
    chatSend: async (_, turnId) => accepted(turnId, 2),
  });
  await act(useChatStore.getState().loadConversations);
  await load();
  fireEvent.click(await screen.findByRole("radio", { name: "A table" }));
  const submit = screen.getByRole<HTMLButtonElement>("button", { name: "Submit" });
  expect(submit.disabled).toBe(true);

  await act(() => useChatStore.getState().applyFrame(done("r2", 1)));
  fireEvent.click(screen.getByRole("radio", { name: "Other" }));
  const field = screen.getByLabelText("Your answer");
  act(() => field.focus());
  // The next word that an input method offers.
  fireEvent.keyDown(field, { key: "ArrowDown", isComposing: true });
  expect(document.activeElement).toBe(field);
  fireEvent.click(screen.getByRole("radio", { name: "A table" }));
  fireEvent.click(submit);
  await expect.poll(() => calls.filter(([method]) => method === "chatSend")).toHaveLength(1);
  expect(screen.queryByRole("alert")).toBeNull();
});

test("the limit of a disabled agent is raised only once that is enabled", async () => {
  let status = "disabled";
  await openInbox({
    needsYouList: async () => ({ items: [item("Spent", "limit")] }),
    agentsList: async () => [{ id: "a1", name: "Mira", status } as AgentRecord],
    async agentsEnable() {
      status = "active";
    },
  });
  await act(useAgentsStore.getState().loadAgents);
  await load();
  expect(screen.queryByRole("button", { name: /^(Wait|Raise)/ })).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Enable" }));
  await screen.findByRole("button", { name: "Wait 1 hour" });
});

test("an item without a title is shown, and its age grows while nothing else changes", async () => {
  vi.useFakeTimers({ shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const createdAt = new Date().toISOString();
  await openInbox({
    needsYouList: async () => ({ items: [{ ...item("One"), title: "", createdAt }] }),
  });
  await load();
  expect(card("Needs you").textContent).toContain("Mira · just now");
  act(() => vi.advanceTimersByTime(330_000));
  expect(card("Needs you").textContent).toContain("Mira · 5 min ago");
});

test("the shortcut goes round the cards, and an old request doesn't count at the next visit", async () => {
  const { show } = await openInbox({
    needsYouList: async () => ({ items: [item("One"), item("Two")] }),
  });
  await load();
  for (const name of ["One", "Two", "One"]) {
    act(useNeedsYouStore.getState().requestFocusNext);
    expect(document.activeElement).toBe(card(name));
  }
  cleanup();
  await show();
  expect(document.activeElement).toBe(screen.getByRole("heading", { level: 1 }));
});

test.each([
  [5, 500_000, 1, 0, "Raise to USD 10", { dailyLimitUsd: 10 }],
  [0, 500_000, 0, 0, "Raise to USD 1", { dailyLimitUsd: 1 }],
  [1, 500_000, 4, 0, "Raise to USD 8", { dailyLimitUsd: 8 }],
  [5, 300, 0, 300, "Raise to 1k tokens", { dailyLimitTokens: 1000 }],
  [
    1.25,
    750_000,
    2,
    800_000,
    "Raise to USD 2.50 and 1.5M tokens",
    { dailyLimitUsd: 2.5, dailyLimitTokens: 1_500_000 },
  ],
])("limits of %d and %i with %d and %i used: “%s”", (...row) => {
  const [dailyLimitUsd, dailyLimitTokens, usdEstimate, noCostTokens, label, patch] = row;
  const usage = { usdEstimate, noCostTokens };
  const status = { dailyLimitUsd, dailyLimitTokens, usage } as AutonomyStatus;
  expect(limitRaise(status)).toEqual({ label, patch });
  expect(usageLine(status).includes("without a price")).toBe(label.endsWith("tokens"));
});
