// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { ArchiveResult, GoalSummary } from "../../../shared/conversations.ts";
import type { AutonomyStatus, NeedsYouItem, RoutineRecord } from "../../../shared/work.ts";
import { listOf, summary } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { useWorkStore } from "../../hq-state/work-store.ts";
import { useUIStore } from "../../lib/ui-store.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import type { FakeBridge } from "../../testing/fake-bridge.ts";
import { after, openWindow } from "../../testing/open-window.tsx";

vi.mock("../../chat/chat.tsx", () => ({ Chat: () => null }));

const agents = [
  { id: "a1", name: "Ada", status: "active" },
  { id: "a2", name: "Scribe", status: "disabled" },
] as AgentRecord[];
const plans = summary({ title: "Plans", lastSeq: 4 });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const button = (name: string | RegExp) => screen.getByRole("button", { name });
const click = (name: string | RegExp) => act(() => button(name).click());

async function openSidebar(answers: Partial<BridgeApi> = {}): Promise<FakeBridge> {
  const bridge = await openWindow({
    agentsList: async () => agents,
    chatListConversations: async () => listOf([plans]),
    gatewayConnectionGet: async () => ({
      profile: { mode: "local", capabilities: ["chat-archive-v1"] },
      hasRemoteSecrets: false,
      health: "healthy",
    }),
    ...answers,
  });
  click("Ada");
  return bridge;
}

/** A row's own buttons come with the pointer or the focus. */
const visitRow = () => act(() => button("Plans").focus());

async function choose(entry: RegExp) {
  visitRow();
  fireEvent.keyDown(button("More for Plans"), { key: "Enter" });
  await after(0);
  fireEvent.click(screen.getByRole("menuitem", { name: entry }));
  await after(0);
}

test("a chat's new name is sent once, and Escape sends none", async () => {
  const rename = vi.fn(async () => ({ ...plans, title: "Big plans", revision: 2 }));
  await openSidebar({ chatRenameConversation: rename });

  await choose(/Rename/);
  fireEvent.change(screen.getByLabelText("Chat name"), { target: { value: "No plans" } });
  fireEvent.keyDown(screen.getByLabelText("Chat name"), { key: "Escape" });
  expect(screen.queryByLabelText("Chat name")).toBeNull();

  await choose(/Rename/);
  fireEvent.change(screen.getByLabelText("Chat name"), { target: { value: " Big plans " } });
  fireEvent.keyDown(screen.getByLabelText("Chat name"), { key: "Enter" });
  await after(0);
  expect(rename.mock.calls).toEqual([[{ id: "c1", origin: "gateway" }, 1, "Big plans"]]);
  expect(button("Big plans")).toBeTruthy();
});

test("a name field that nobody touched follows the chat's name, and what is typed outlives it", async () => {
  const rename = vi.fn(async () => plans);
  await openSidebar({ chatRenameConversation: rename });
  await choose(/Rename/);
  act(() => useChatStore.setState({ conversations: [{ ...plans, title: "A trip" }] }));
  const field = () => screen.getByLabelText<HTMLInputElement>("Chat name");
  expect(field().value).toBe("A trip");

  fireEvent.change(field(), { target: { value: "Our trip" } });
  act(useUIStore.getState().toggleSidebar);
  act(useUIStore.getState().toggleSidebar);
  expect(field().value).toBe("Our trip");
  expect(rename).not.toHaveBeenCalled();
});

test("a look at another window leaves a half-written name as it is", async () => {
  const rename = vi.fn(async () => ({ ...plans, title: "Plans for May", revision: 2 }));
  await openSidebar({ chatRenameConversation: rename });
  await choose(/Rename/);
  const field = screen.getByLabelText<HTMLInputElement>("Chat name");
  expect([field.selectionStart, field.selectionEnd]).toEqual([0, "Plans".length]);
  fireEvent.change(field, { target: { value: "Plans for " } });
  field.setSelectionRange(10, 10);

  const hasFocus = vi.spyOn(document, "hasFocus").mockReturnValue(false);
  fireEvent.blur(field);
  hasFocus.mockRestore();
  fireEvent.focus(field);
  expect([field.isConnected, field.selectionStart]).toEqual([true, 10]);
  fireEvent.change(field, { target: { value: "Plans for May" } });
  fireEvent.blur(field);
  await after(0);
  expect(rename.mock.calls).toEqual([[{ id: "c1", origin: "gateway" }, 1, "Plans for May"]]);
});

test("the keyboard stays at a chat whose name field or question closes", async () => {
  await openSidebar();
  await choose(/Rename/);
  fireEvent.keyDown(screen.getByLabelText("Chat name"), { key: "Escape" });
  expect(document.activeElement).toBe(button("Plans"));

  await choose(/Delete…/);
  expect(screen.getByRole("group", { name: 'Delete "Plans"?' })).toBeTruthy();
  fireEvent.click(button("Cancel"));
  expect(document.activeElement).toBe(button("Plans"));
});

test("what is open at a chat's row stays when other chats overtake it", async () => {
  await openSidebar();
  const overtake = () =>
    act(() => {
      const newer = [1, 2, 3, 4, 5].map((n) =>
        summary({
          id: `new-${n}`,
          title: `New ${n}`,
          lastSeq: 4,
          updatedAt: "2030-01-01T00:00:00Z",
        }),
      );
      useChatStore.setState({ conversations: [...newer, plans] });
    });
  visitRow();
  fireEvent.keyDown(button("More for Plans"), { key: "Enter" });
  await after(0);
  overtake();
  fireEvent.click(screen.getByRole("menuitem", { name: /Delete…/ }));
  await after(0);
  expect(screen.getByRole("group", { name: 'Delete "Plans"?' })).toBeTruthy();
  fireEvent.click(button("Cancel"));
  expect(screen.queryByRole("button", { name: "Plans" })).toBeNull();
});

test("a chat that goes while its name is typed passes the keyboard on to no other", async () => {
  await openSidebar();
  const dates = summary({ id: "c2", title: "Dates", lastSeq: 4 });
  act(() => useChatStore.setState({ conversations: [plans, dates] }));
  await choose(/Rename/);
  fireEvent.input(screen.getByLabelText("Chat name"), { target: { value: "Big pl" } });
  act(() => useChatStore.setState({ conversations: [dates] }));
  await after(0);
  expect(button("Dates")).toBeTruthy();
  expect(document.activeElement).toBe(document.body);
});

test.each([
  ["keyboard", (opener: HTMLElement) => fireEvent.keyDown(opener, { key: "Enter" })],
  ["mouse", (opener: HTMLElement) => fireEvent.pointerDown(opener)],
])(
  "a chat that goes with its menu, opened by %s, leaves the focus in its agent's row",
  async (_, open) => {
    await openSidebar();
    visitRow();
    open(button("More for Plans"));
    await after(0);
    expect(document.activeElement?.role).toBe("menuitem");
    act(() => useChatStore.setState({ conversations: [] }));
    await after(100);
    expect(document.activeElement).toBe(button("New chat").closest("li"));
  },
);

test("the keyboard stays at its agent when the sidebar becomes narrow, and wide again", async () => {
  await openSidebar();
  act(() => button(/^\(disabled\) ?Scribe$/).focus());
  for (const name of ["Scribe", /^\(disabled\) ?Scribe$/]) {
    act(useUIStore.getState().toggleSidebar);
    await after(0);
    expect(document.activeElement).toBe(button(name).closest("li"));
  }
});

test("an archived chat can be taken back for eight seconds", async () => {
  const archived = { ...plans, status: "archived", archivedAt: "2026-03-03T12:00:00Z" } as const;
  const restore = vi.fn<BridgeApi["chatRestoreConversation"]>(async () => ({
    ok: true,
    conversation: { ...plans, revision: 3 },
  }));
  await openSidebar({
    chatArchiveConversation: async () => ({ ok: true, conversation: { ...archived, revision: 2 } }),
    chatRestoreConversation: restore,
  });
  visitRow();
  click("Archive chat");
  await after(0);
  expect(screen.getByText('Archived "Plans".')).toBeTruthy();
  expect(screen.queryByRole("button", { name: "Plans" })).toBeNull();

  const heard = vi.fn();
  document.ariaNotify = heard;
  click("Undo");
  await after(300);
  expect(heard).toHaveBeenLastCalledWith(expect.stringContaining('Restored "Plans".'));
  visitRow();
  click("Archive chat");
  await after(7_900);
  expect(button("Undo")).toBeTruthy();
  await after(100);
  expect(screen.queryByRole("button", { name: "Undo" })).toBeNull();

  act(() => useChatStore.setState({ conversations: [{ ...plans, revision: 4 }] }));
  click("Archive chat");
  await after(0);
  restore.mockRejectedValue(new Error("It was deleted."));
  click("Undo");
  await after(0);
  expect(screen.getByText("It was deleted.")).toBeTruthy();
});

test("a chat that turns out to be renamed or archived isn't said to have stayed as it was", async () => {
  const failed = async () => Promise.reject(new Error("HQ did not answer."));
  await openSidebar({ chatRenameConversation: failed, chatArchiveConversation: failed });
  await choose(/Rename/);
  fireEvent.change(screen.getByLabelText("Chat name"), { target: { value: "Big plans" } });
  fireEvent.keyDown(screen.getByLabelText("Chat name"), { key: "Enter" });
  await after(0);
  const name = (title: string) =>
    act(() => useChatStore.setState({ conversations: [{ ...plans, title, revision: 2 }] }));
  name("Another's plans");
  expect(screen.getByText(/HQ did not answer\./)).toBeTruthy();
  name("Big plans");
  expect(screen.queryByText(/HQ did not answer\./)).toBeNull();
  act(() => useChatStore.setState({ conversations: [plans] }));

  visitRow();
  click("Archive chat");
  await after(0);
  expect(screen.getByText("HQ did not answer.")).toBeTruthy();
  const archived = { ...plans, status: "archived", revision: 2 } as const;
  act(() => useChatStore.setState({ conversations: [archived] }));
  click(/^Archived/);
  expect(button(/^Plans/)).toBeTruthy();
  expect(screen.queryByText("HQ did not answer.")).toBeNull();
});

test("an archive that another HQ has overtaken offers no way back there", async () => {
  const answer = Promise.withResolvers<ArchiveResult>();
  const { emit } = await openSidebar({ chatArchiveConversation: () => answer.promise });
  visitRow();
  click("Archive chat");
  act(() => emit("onHqSwitched"));
  await after(10);
  answer.resolve({ ok: true, conversation: { ...plans, status: "archived", revision: 2 } });
  await after(0);
  expect(useUndoToastStore.getState().toast).toBeNull();
});

test("what is told while the window is hidden waits for its return", async () => {
  await openSidebar();
  const hide = (hidden: boolean) => {
    vi.spyOn(document, "hidden", "get").mockReturnValue(hidden);
    fireEvent(document, new Event("visibilitychange"));
  };
  onTestFinished(() => void vi.restoreAllMocks());
  hide(true);
  act(() => useUndoToastStore.getState().show("Ada could not be changed."));
  await after(60_000);
  hide(false);
  await after(7_900);
  expect(screen.getByText("Ada could not be changed.")).toBeTruthy();
  await after(100);
  expect(screen.queryByText("Ada could not be changed.")).toBeNull();
});

test("a refusal stands under the chat's row", async () => {
  await openSidebar({
    chatArchiveConversation: async () => ({ ok: false, reason: "goal", message: "HQ refused." }),
  });
  await choose(/Archive chat/);
  expect(screen.getByRole("alert").textContent).toBe("Pause or clear the goal first.");
});

test("a refusal goes with its reason, once it could be read", async () => {
  const goal = (status: string) =>
    act(() => {
      const chat = { ...plans, goal: { status } } as typeof plans;
      useChatStore.setState({ conversations: [chat] });
    });
  await openSidebar({
    chatArchiveConversation: async () => ({ ok: false, reason: "goal", message: "HQ refused." }),
  });
  await choose(/Archive chat/);
  goal("active");
  await after(60_000);
  expect(screen.getByRole("alert")).toBeTruthy();
  goal("paused");
  await after(4000);
  expect(screen.queryByRole("alert")).toBeNull();
});

test("an agent is marked for its unread chats while these are folded away", async () => {
  await openSidebar();
  act(() => useChatStore.setState({ unreadConversations: new Set(["c1"]) }));
  expect(screen.getAllByText("Unread")).toHaveLength(1);
  click(/^Ada/);
  expect(button(/^Ada/).textContent).toContain("Unread");
});

test("the list follows to the selected chat, but to the whole agent where that is unfolded", async () => {
  const scroll = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  onTestFinished(() => void scroll.mockRestore());
  await openSidebar();
  const dates = summary({ id: "c2", agentId: "a2", title: "Dates", lastSeq: 4 });
  act(() => useChatStore.setState({ conversations: [plans, dates] }));
  const press = (name: RegExp) => {
    act(() => button(name).focus());
    click(name);
  };
  press(/Scribe/);
  scroll.mockClear();
  act(() => useChatStore.setState({ selectedKey: "c1" }));
  expect(scroll).toHaveBeenCalledOnce();

  press(/^Ada/);
  press(/^Ada/);
  expect(button("Plans")).toBeTruthy();
  expect(scroll.mock.contexts.slice(1)).toEqual([button(/^Ada/).closest("li")]);
});

test("the narrow sidebar opens at the agent that was pressed", async () => {
  await openSidebar();
  act(() => useUIStore.getState().toggleSidebar());
  click("Scribe");
  expect(document.activeElement).toBe(button(/Scribe/));
  expect(document.activeElement?.getAttribute("aria-expanded")).toBe("true");
});

test("a narrow window shows less of the sidebar's width without forgetting it", async () => {
  await openSidebar();
  const handle = screen.getByRole("separator", { name: "Resize sidebar" });
  const width = () => Number(handle.getAttribute("aria-valuenow"));
  fireEvent.keyDown(handle, { key: "End" });
  const widest = width();
  expect(widest).toBe(Number(handle.getAttribute("aria-valuemax")));

  const { innerWidth } = window;
  Object.assign(window, { innerWidth: 640 });
  fireEvent(window, new Event("resize"));
  expect(width()).toBeLessThan(widest);
  Object.assign(window, { innerWidth });
  fireEvent(window, new Event("resize"));
  expect(width()).toBe(widest);
});

test("a link opens the sidebar beside its screen only where both have room", async () => {
  await openSidebar();
  const { innerWidth } = window;
  onTestFinished(() => void Object.assign(window, { innerWidth }));
  act(useUIStore.getState().toggleSidebar);
  for (const width of [400, 800]) {
    Object.assign(window, { innerWidth: width });
    act(() => screen.getByRole("link", { name: "Settings" }).click());
    expect(useUIStore.getState().sidebarCollapsed).toBe(width === 400);
  }
});

test("a list of chats that the HQ refuses is no empty one, and is asked for until it comes", async () => {
  const list = vi.fn<BridgeApi["chatListConversations"]>().mockRejectedValue(new Error("503"));
  await openSidebar({ chatListConversations: list });
  list.mockClear();
  await after(1000);
  expect(list).toHaveBeenCalledTimes(1);
  expect(screen.queryByText("No chats yet.")).toBeNull();

  list.mockResolvedValue(listOf([plans]));
  await after(2000);
  act(() => button("Ada").focus());
  expect(button("New chat with Ada")).toBeTruthy();
  expect(button("Plans")).toBeTruthy();
  await after(60_000);
  expect(list).toHaveBeenCalledTimes(2);
});

test("a start asks at once only for agents that had work of their own or a chat since", async () => {
  const asked: string[] = [];
  let items = [summary({ agentId: "talks", updatedAt: "2020-01-01T00:00:00.000Z" })];
  const nextRunAt = new Date(Date.now() + 3_600_000).toISOString();
  const routine = { purpose: "routine", state: "active", nextRunAt } as RoutineRecord;
  const start = async () => {
    cleanup();
    asked.length = 0;
    await openWindow({
      draftsRead: async () => ({ hq: "the same", drafts: {} }),
      agentsList: async () =>
        ["rests", "talks", "plans"].map((id) => ({ ...agents[0], id, name: id }) as AgentRecord),
      chatListConversations: async () => listOf(items),
      autonomyGet: async (id) => {
        asked.push(id);
        return null;
      },
      goalsList: async () => ({ items: [] }),
      routinesList: async (id) => ({ items: id === "plans" ? [routine] : [] }),
    });
    await after(1000);
  };

  await start();
  expect(asked).toEqual(["rests", "talks", "plans"]);
  await start();
  expect(asked).toEqual(["plans"]);
  expect(button(/^plans/).textContent).toContain("Next routine");
  act(() =>
    useAgentsStore.setState(({ agents }) => ({
      agents: agents.map((agent) => ({ ...agent, status: "disabled" })),
    })),
  );
  expect(button(/plans/).textContent, "one that is off").not.toContain("Next routine");
  items = [summary({ agentId: "talks", updatedAt: new Date().toISOString() })];
  await start();
  expect(asked.toSorted()).toEqual(["plans", "talks"]);
  await start();
  expect(asked).toEqual(["plans"]);
  // What another client gave the idle ones is noticed as soon as in a window that stays open.
  await after(60_000);
  expect(asked).toContain("rests");

  asked.length = 0;
  vi.setSystemTime(Date.now() - 7_200_000);
  await after(60_000);
  expect(asked, "after the computer's clock was put back").toContain("rests");
});

test("a limit is noticed, and that it was lifted, also of an agent far down the list", async () => {
  let limitReached = true;
  let needs = [
    { id: "n", kind: "limit", agentId: "a2", title: "", createdAt: "" },
  ] as NeedsYouItem[];
  vi.spyOn(Element.prototype, "getBoundingClientRect").mockImplementation(function (this: Element) {
    const isRow = this.tagName === "LI";
    return { top: isRow ? 500 : 0, bottom: isRow ? 536 : 400 } as DOMRect;
  });
  onTestFinished(() => void vi.restoreAllMocks());
  await openSidebar({
    autonomyGet: async () => ({ limitReached }) as AutonomyStatus,
    needsYouList: async () => ({ items: limitReached ? needs : [] }),
    goalsList: async () => ({ items: [] }),
    routinesList: async () => ({ items: [] }),
  });
  const isLimited = () => useWorkStore.getState().byAgent.a2?.autonomy?.limitReached;
  expect(isLimited()).toBe(true);
  limitReached = false;
  await after(31_000);
  expect(isLimited(), "as its need goes").toBe(false);

  needs = [];
  limitReached = true;
  await act(() => useWorkStore.getState().load("a2"));
  expect(isLimited()).toBe(true);
  limitReached = false;
  await after(73_000);
  expect(isLimited(), "without a need").toBe(false);
});

test("nobody is said to work while the HQ is away", async () => {
  const running = { status: "running", activeTurnId: "t1", lastSeq: 4 } as const;
  const goal = { id: "g1", status: "active", updatedAt: "" } as GoalSummary;
  await openSidebar();
  const showChats = (offline: boolean) =>
    act(() => {
      const chats = [
        summary({ ...running, offline }),
        summary({ id: "c2", lastSeq: 4, goal, offline }),
      ];
      useChatStore.setState({ conversations: chats });
    });
  showChats(false);
  expect(button(/^Ada/).textContent).toContain("Working on goal");
  expect(screen.getByText("Working")).toBeTruthy();
  showChats(true);
  expect(screen.queryByText(/^Working/)).toBeNull();
});
