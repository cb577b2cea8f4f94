// @vitest-environment happy-dom

import { act, cleanup, fireEvent, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { AgentRecord } from "../../shared/agents.ts";
import type { BridgeApi } from "../../shared/bridge-api.ts";
import { type ConversationSummary, EVERY_CONVERSATION } from "../../shared/conversations.ts";
import type { ConnectorRecord } from "../../shared/integrations.ts";
import type { ChatCommand } from "../../shared/shortcuts.ts";
import { refOf } from "../chat-state/conversation-keys.ts";
import {
  bootstrap,
  delivered,
  listOf,
  pendingInput,
  storedRun,
  summary,
} from "../chat-state/testing/fixtures.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { useAgentsStore } from "../hq-state/agents-store.ts";
import { useShortcutStore } from "../lib/shortcut-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { dates, messageBox, openChat, plans, press, show } from "../testing/open-chat.tsx";
import { after } from "../testing/open-window.tsx";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const tab = (name: string) => screen.getByRole("tab", { name });
const selectedTab = () => screen.queryByRole("tab", { selected: true })?.textContent ?? null;

test("the commands of the menu go through the tabs", async () => {
  await openChat();
  await show(dates);
  const run = async (command: ChatCommand) => {
    act(() => useShortcutStore.getState().request(command));
    await after(20);
    return selectedTab();
  };
  expect(await run("next-tab")).toBe("Plans");
  expect(await run("previous-tab")).toBe("Dates");
  expect(await run("tab-1")).toBe("Plans");
  expect(await run("tab-5")).toBe("Plans");
  expect(await run("tab-9")).toBe("Dates");
  expect(useShortcutStore.getState().pending).toBeNull();
});

test("the tab on show stays in sight as those of older chats come before it", async () => {
  await openChat();
  await show(dates);
  const { conversations } = useChatStore.getState();
  const list = (shown: typeof conversations) =>
    act(() => useChatStore.setState({ conversations: shown }));
  list(conversations.filter(({ id }) => id === dates.id));
  const scroll = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  onTestFinished(() => void scroll.mockRestore());
  list(conversations);
  expect(scroll.mock.contexts).toEqual([tab("Dates").parentElement]);
  list(conversations.filter(({ id }) => id === dates.id));
  expect(scroll).toHaveBeenCalledOnce();
});

test("the key of the tab on show keeps a new chat that is still being made from its place", async () => {
  const made = Promise.withResolvers<ConversationSummary>();
  await openChat({ chatCreateConversation: () => made.promise });
  act(() => void useChatStore.getState().createConversation(plans.agentId));
  act(() => useShortcutStore.getState().request("tab-1"));
  await act(async () => made.resolve(summary({ id: "new", title: "New" })));
  await after(20);
  expect(selectedTab()).toBe("Plans");
});

test("while a new chat is being made, no key changes the last one behind it", async () => {
  const archive = vi.fn(() => new Promise<never>(() => {}));
  const cancel = vi.fn();
  await openChat({
    chatCreateConversation: () => new Promise(() => {}),
    chatArchiveConversation: archive,
    chatCancel: cancel,
    gatewayConnectionGet: async () => ({
      profile: { mode: "local", capabilities: ["chat-archive-v1"] },
      hasRemoteSecrets: false,
      health: "healthy",
    }),
  });
  const last = selectedTab();
  const tabs = screen.getAllByRole("tab").length;
  act(() => void useChatStore.getState().createConversation(plans.agentId));
  expect(selectedTab()).toBeNull();
  await press("A", { metaKey: true, shiftKey: true });
  act(() => useShortcutStore.getState().request("stop-reply"));
  expect([archive.mock.calls, cancel.mock.calls]).toEqual([[], []]);
  await press("w", { ctrlKey: true });
  expect(selectedTab()).toBe(last);
  expect(screen.getAllByRole("tab")).toHaveLength(tabs);
});

test("the keys of the chat screen close tabs, go through them and archive", async () => {
  const archive = vi.fn(async () => ({
    ok: false as const,
    reason: "agent_removed",
    message: "No",
  }));
  await openChat({
    chatArchiveConversation: archive,
    gatewayConnectionGet: async () => ({
      profile: { mode: "local", capabilities: ["chat-archive-v1"] },
      hasRemoteSecrets: false,
      health: "healthy",
    }),
  });
  await show(dates);
  await press("ArrowRight", { ctrlKey: true, altKey: true });
  expect(selectedTab()).toBe("Plans");
  await press("A", { metaKey: true, shiftKey: true });
  expect(screen.getByText("This agent was removed. Its chats stay archived.")).toBeTruthy();
  await press("W", { ctrlKey: true, shiftKey: true });
  expect(selectedTab()).toBe("Plans");
  messageBox().focus();
  fireEvent.click(screen.getByRole("button", { name: "Browse conversations" }));
  await press("w", { ctrlKey: true });
  await press("Escape");
  expect(selectedTab()).toBe("Plans");
  expect(document.activeElement).toBe(messageBox());
  await press("w", { ctrlKey: true });
  expect(selectedTab()).toBe("Dates");
  await press("w", { ctrlKey: true });
  expect(screen.getByText("Start with")).toBeTruthy();
  await after(20);
  expect(document.activeElement).toBe(screen.getByRole("heading", { name: "Chat" }));
});

test("the keyboard goes home from a button that a screen reader pressed in the middle of a message", async () => {
  await openChat();
  fireEvent.input(messageBox(), { target: { value: "See you" } });
  act(() => useChatStore.setState({ selectionFailure: "Conversation not found" }));
  const dismiss = screen.getByRole("button", { name: "Dismiss" });
  dismiss.focus();
  fireEvent.click(dismiss);
  await after(20);
  expect(document.activeElement).toBe(messageBox());
});

test("holding the archive keys down archives one chat, not those that follow it", async () => {
  const archive = vi.fn<BridgeApi["chatArchiveConversation"]>(async ({ id }) => ({
    ok: true,
    conversation: { ...(id === plans.id ? plans : dates), status: "archived", revision: 2 },
  }));
  await openChat({
    chatArchiveConversation: archive,
    gatewayConnectionGet: async () => ({
      profile: { mode: "local", capabilities: ["chat-archive-v1"] },
      hasRemoteSecrets: false,
      health: "healthy",
    }),
  });
  for (const repeat of [false, true, true]) {
    await press("A", { metaKey: true, shiftKey: true, repeat });
  }
  expect(archive.mock.calls.map(([{ id }]) => id)).toEqual([plans.id]);
});

test("an HQ that stopped for good can be started, whatever else kept it from being used", async () => {
  await openChat({
    gatewayGetStatus: async () => "unhealthy",
    gatewayGivenUpFor: async () => "The HQ stopped.",
  });
  act(() =>
    useChatStore.getState().handleConnectionIssue({
      conversation: { id: "*", origin: "gateway" },
      kind: "gateway_offline",
      message: "HQ offline. What you write goes out when it is back.",
      retryable: true,
    }),
  );
  expect(screen.getByRole("button", { name: "Start HQ" })).toBeTruthy();
});

test("an Undo and a page of older chats that fail say so", async () => {
  const refuse = () => Promise.reject(new Error("The disk is full."));
  await openChat({
    chatListConversations: async (cursor) => (cursor ? refuse() : listOf([plans], "2")),
    chatArchiveConversation: async () => ({
      ok: true,
      conversation: { ...plans, status: "archived", revision: 2 },
    }),
    chatRestoreConversation: refuse,
    gatewayConnectionGet: async () => ({
      profile: { mode: "local", capabilities: ["chat-archive-v1"] },
      hasRemoteSecrets: false,
      health: "healthy",
    }),
  });
  await press("A", { metaKey: true, shiftKey: true });
  for (const [name, said] of [
    ["Undo", "The disk is full."],
    ["Load older chats", "Could not load older chats. The disk is full."],
  ] as const) {
    fireEvent.click(screen.getByRole("button", { name }));
    await after(20);
    expect(screen.getByText(said)).toBeTruthy();
  }
});

test.each(["Mine", "Plans"])("over another's new name '%s' takes two Returns", async (name) => {
  const conflict = {
    message: "Changed",
    apiError: {
      code: "revision_conflict",
      error: "Changed",
      retryable: true,
      details: { current: { title: "Theirs", revision: 7 } },
    },
  };
  const rename = vi
    .fn(async () => summary({ title: "Mine", revision: 8 }))
    .mockRejectedValueOnce(conflict);
  await openChat({ chatRenameConversation: rename });
  fireEvent.keyDown(tab("Plans"), { key: "F2" });
  const field = screen.getByRole("textbox", { name: "Rename Plans" });
  fireEvent.change(field, { target: { value: "Mine" } });
  fireEvent.keyDown(field, { key: "Enter" });
  fireEvent.blur(field);
  await after(0);
  fireEvent.blur(field);
  expect(rename.mock.calls.map(([, revision]: unknown[]) => revision)).toEqual([1]);
  fireEvent.change(field, { target: { value: name } });
  fireEvent.keyDown(field, { key: "Enter" });
  await after(0);
  expect(rename.mock.calls.map(([, revision]: unknown[]) => revision)).toEqual([1, 7]);
  expect(selectedTab()).toBe("Mine");
  expect(document.activeElement).toBe(tab("Mine"));
});

test("a name is finished before it is saved: nothing typed after Return gets lost", async () => {
  const saved = Promise.withResolvers<ReturnType<typeof summary>>();
  await openChat({ chatRenameConversation: () => saved.promise });
  fireEvent.keyDown(tab("Plans"), { key: "F2" });
  const field = screen.getByRole<HTMLInputElement>("textbox", { name: "Rename Plans" });
  fireEvent.change(field, { target: { value: "Mine" } });
  fireEvent.keyDown(field, { key: "Enter" });
  expect(field.readOnly).toBe(true);
  await act(async () => saved.resolve(summary({ title: "Mine", revision: 2 })));
  expect(selectedTab()).toBe("Mine");
});

test("a name that is saved late leaves the next one's field open", async () => {
  const saved = Promise.withResolvers<ReturnType<typeof summary>>();
  await openChat({ chatRenameConversation: () => saved.promise });
  const field = () => screen.getByRole<HTMLInputElement>("textbox", { name: /Rename/ });
  fireEvent.keyDown(tab("Plans"), { key: "F2" });
  fireEvent.change(field(), { target: { value: "Mine" } });
  fireEvent.keyDown(field(), { key: "Enter" });
  fireEvent.keyDown(field(), { key: "Escape" });
  fireEvent.keyDown(tab("Plans"), { key: "F2" });
  fireEvent.change(field(), { target: { value: "Ours" } });
  await act(async () => saved.resolve(summary({ title: "Mine", revision: 2 })));
  expect(field().value).toBe("Ours");
});

test("a name that is refused once its field has gone is told all the same", async () => {
  let refuse = (_: unknown) => {};
  await openChat({
    chatRenameConversation: () => new Promise((_, reject) => (refuse = reject)),
  });
  const click = (name: string) => fireEvent.click(screen.getByRole("button", { name }));
  const leave = (name: string, title: string) => {
    const field = screen.getByRole("textbox", { name });
    fireEvent.change(field, { target: { value: title } });
    fireEvent.blur(field);
  };
  const answer = async (code: string) => {
    const message = "Not now.";
    const apiError = { code, error: message, retryable: false };
    refuse({ message, apiError });
    await after(20);
  };

  click("Rename conversation");
  leave("Chat name", "Mine");
  await show(dates);
  await answer("revision_conflict");
  expect(screen.getByText('Could not rename the chat to "Mine". Not now.')).toBeTruthy();

  click("Browse conversations");
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "dates" } });
  click("Rename Dates");
  leave("Rename Dates", "Ours");
  screen.getByRole("combobox").focus();
  await press("Enter");
  expect(screen.queryByRole("dialog")).toBeNull();
  await answer("conversation_busy");
  expect(
    screen.getByText('Could not rename the chat to "Ours". Stop the reply first.'),
  ).toBeTruthy();
});

test("a name that comes while the field is open isn't undone by leaving it", async () => {
  const rename = vi.fn(async () => summary());
  const { hq } = await openChat({ chatRenameConversation: rename });
  fireEvent.keyDown(tab("Plans"), { key: "F2" });
  const field = screen.getByRole("textbox", { name: "Rename Plans" });
  hq.c1 = bootstrap({}, { ...plans, title: "Plans for May", revision: plans.revision + 1 });
  await act(() => useChatStore.getState().loadConversations());
  fireEvent.blur(field);
  await after(0);
  expect(rename).not.toHaveBeenCalled();
  expect(selectedTab()).toBe("Plans for May");
});

test("the picker and the browser are used from their search field", async () => {
  const create = vi.fn(async () => summary({ id: "c3", title: "New" }));
  await openChat({ chatCreateConversation: create });
  fireEvent.click(screen.getByRole("button", { name: "Browse conversations" }));
  const dialog = within(screen.getByRole("dialog"));
  expect(dialog.getAllByRole("option")).toHaveLength(2);
  fireEvent.change(dialog.getByRole("combobox"), { target: { value: "dat" } });
  await press("Enter");
  expect(selectedTab()).toBe("Dates");

  fireEvent.click(screen.getByRole("button", { name: "New conversation" }));
  await press("Enter");
  expect(create).toHaveBeenCalledExactlyOnceWith("a1", expect.any(String));
  expect(selectedTab()).toBe("New");
});

test.each([
  ["elsewhere", false],
  ["here", true],
])("the next chat gets the keyboard of one that is deleted %s: %s", async (_, isOwn) => {
  const conversation = { id: "c2", origin: "gateway" } as const;
  const tell = () =>
    useChatStore.getState().invalidateConversation({ type: "deleted", conversation });
  // The HQ tells everybody before it answers.
  await openChat({ chatDeleteConversation: tell });
  await show(dates);
  messageBox().focus();
  await act(() => (isOwn ? useChatStore.getState().deleteConversation(conversation.id) : tell()));
  await after(20);
  expect(selectedTab()).toBe("Plans");
  expect(document.activeElement === messageBox()).toBe(isOwn);
  expect(screen.queryByText("“Dates” was deleted elsewhere.") === null).toBe(isOwn);
});

test("a name that is still typed for a chat deleted elsewhere doesn't go on in the message box", async () => {
  await openChat();
  await show(dates);
  act(() => tab("Plans").focus());
  fireEvent.keyDown(tab("Plans"), { key: "F2" });
  const field = screen.getByRole("textbox", { name: "Rename Plans" });
  fireEvent.input(field, { target: { value: "Big pl" } });
  const conversation = { id: "c1", origin: "gateway" } as const;
  await act(() =>
    useChatStore.getState().invalidateConversation({ type: "deleted", conversation }),
  );
  await after(20);
  expect(field.isConnected).toBe(false);
  expect(document.activeElement).toBe(screen.getByRole("heading", { level: 1 }));
});

test("the user's own chats are listed, by the names that their agents have now", async () => {
  await openChat();
  const errand = summary({ id: "c9", kind: "subagent", title: "Errand" });
  act(() => {
    useChatStore.setState(({ conversations }) => ({ conversations: [errand, ...conversations] }));
    useAgentsStore.setState(({ agents }) => ({
      agents: agents.map((agent) => ({ ...agent, name: "Grace" })),
    }));
  });
  fireEvent.click(screen.getByRole("button", { name: "Browse conversations" }));
  const listed = within(screen.getByRole("dialog")).getAllByRole("option");
  expect(listed.map(({ textContent }) => textContent)).toEqual(["DatesGrace", "PlansopenGrace"]);
});

test("a search that failed can go on, whatever is done to a chat meanwhile", async () => {
  await openChat({
    chatListConversations: async (cursor) => {
      if (cursor) throw new Error("The disk is full.");
      return listOf([plans, dates], "older");
    },
  });
  fireEvent.click(screen.getByRole("button", { name: "Browse conversations" }));
  fireEvent.change(screen.getByRole("combobox"), { target: { value: "dates" } });
  await after(20);
  fireEvent.click(screen.getByRole("button", { name: "Rename Dates" }));
  expect(screen.getByRole("alert").textContent).toContain("Could not load older chats.");
  const more = screen.getByRole<HTMLButtonElement>("button", { name: "Load more conversations" });
  expect(more.disabled).toBe(false);
});

test("the first broken connector of the agent can be repaired from its chat", async () => {
  const connector = (name: string, status: string) => ({ name, status }) as ConnectorRecord;
  const reconnect = vi.fn(() => new Promise<ConnectorRecord>(() => {}));
  const chat = await openChat({
    mcpListConnectors: async () => [
      connector("files", "needs_reauth"),
      connector("mail", "error"),
      connector("other", "error"),
    ],
    mcpReconnectConnector: reconnect,
  });
  expect(screen.getByText("mail connector is offline")).toBeTruthy();
  fireEvent.click(screen.getByRole("button", { name: "Reconnect" }));
  expect(reconnect).toHaveBeenCalledWith("mail");
  act(() => chat.emit("onMcpStatusChanged", { serverName: "mail", status: "connected" }));
  // The answer for the other one is still awaited.
  const next = screen.getByRole<HTMLButtonElement>("button", { name: "Re-authorize" });
  expect(next.disabled || next.ariaBusy === "true").toBe(false);
  act(() => chat.emit("onMcpStatusChanged", { serverName: "files", status: "removed" }));
  expect(screen.queryByText(/connector/)).toBeNull();
});

test("a change of the effort is told for a moment", async () => {
  const saved = Promise.withResolvers<ConversationSummary>();
  await openChat({ chatSetConversationEffort: () => saved.promise });
  fireEvent.click(screen.getByRole("button", { name: "Effort: Default" }));
  fireEvent.click(screen.getByRole("option", { name: "High" }));
  await show(dates);
  expect(screen.queryByTitle("Saving…")).toBeNull();
  await show(plans);
  // Until it is known which level the chat has, no other can be chosen.
  expect(screen.getByTitle<HTMLButtonElement>("Saving…").disabled).toBe(true);
  saved.resolve(summary({ title: "Plans", effort: "high", revision: 2 }));
  await after(0);
  expect(screen.getByText("Effort set to High")).toBeTruthy();
  expect(screen.getByRole("button", { name: "Effort: High" })).toBeTruthy();
  await after(3_500);
  expect(screen.queryByText("Effort set to High")).toBeNull();
});

test("a model that is being saved can be taken back in another chat of its agent", async () => {
  const saved = Promise.withResolvers<AgentRecord>();
  const agentsUpdate = vi.fn<BridgeApi["agentsUpdate"]>(() => saved.promise);
  const models = ["claude", "gemini"].map((id) => ({ value: id, label: id, provider: "any" }));
  await openChat({ agentsUpdate, modelsList: async () => ({ models }) });
  const choose = async (name: string) => {
    fireEvent.click(screen.getByTitle(/^(Change model|Switching to)/));
    await after(20);
    fireEvent.click(screen.getByRole("option", { name }));
    await after(20);
  };
  await choose("gemini");
  await show(dates);
  expect(screen.getByTitle("Switching to gemini…")).toBeTruthy();
  await choose("claude");
  const [agent] = useAgentsStore.getState().agents;
  if (agent) saved.resolve(agent);
  await after(20);
  expect(agentsUpdate.mock.calls.map(([, { model }]) => model)).toEqual(["gemini", "claude"]);
  expect(screen.getByTitle("Change model (claude)")).toBeTruthy();
});

test("a model that the last HQ is still saving doesn't hold up the next one's", async () => {
  const agentsUpdate = vi.fn<BridgeApi["agentsUpdate"]>(() => new Promise(() => {}));
  const models = [{ value: "gemini", label: "Gemini", provider: "any" }];
  const chat = await openChat({ agentsUpdate, modelsList: async () => ({ models }) });
  for (const hq of [1, 2]) {
    fireEvent.click(screen.getByTitle(/^Change model/));
    fireEvent.click(screen.getByRole("option", { name: "Gemini" }));
    await after(20);
    expect(agentsUpdate).toHaveBeenCalledTimes(hq);
    act(() => chat.emit("onHqSwitched"));
    await after(20);
    await show(plans);
  }
});

test("a change that failed is told also to whoever has left the chat screen", async () => {
  let refuse = (_: unknown) => {};
  await openChat({
    chatSetConversationEffort: () => new Promise((_, reject) => (refuse = reject)),
  });
  fireEvent.click(screen.getByRole("button", { name: "Effort: Default" }));
  fireEvent.click(screen.getByRole("option", { name: "High" }));
  await after(0);
  cleanup();
  refuse(new Error("Busy"));
  await after(20);
  const { toast } = useUndoToastStore.getState();
  expect(toast?.message).toBe("Could not change the effort. Try again.");
});

test("answers that the HQ didn't confirm stand there still, and go out as the same message", async () => {
  const superseded = {
    kind: "superseded",
    message: "HQ did not confirm this. Try again.",
  };
  const chatSend = vi.fn<BridgeApi["chatSend"]>(() => Promise.reject(superseded));
  const chat = await openChat({ chatSend });
  const options = [{ label: "A table" }, { label: "A text" }];
  const input = { questions: [{ question: "Which?", options }] };
  const call = { type: "tool_use_start", id: "q1", name: "ask_user_question", input };
  const [user, reply] = storedRun("r1", 0);
  const asked = [user, { ...reply, content: { type: "assistant" as const, events: [call] } }];
  chat.hq.c2 = bootstrap({ messages: asked }, dates);
  await show(dates);
  const submit = async () => {
    fireEvent.click(screen.getByRole("button", { name: "Submit" }));
    await after(20);
  };
  fireEvent.click(screen.getByRole("radio", { name: "A table" }));
  await submit();
  screen.getByText("HQ did not confirm your answers. Submit them again.");
  expect(screen.getByRole("radio", { name: "A table", checked: true })).toBeTruthy();

  await submit();
  const [first, second] = chatSend.mock.calls;
  expect(second).toEqual(first);
});

test("why answers didn't arrive is told no longer than the link is lost", async () => {
  const closed = { message: "Rate limit reached." };
  const { hq } = await openChat({ chatSend: () => Promise.reject(closed) });
  const input = { questions: [{ question: "Which?", options: [{ label: "A" }, { label: "B" }] }] };
  const call = { type: "tool_use_start", id: "q1", name: "ask_user_question", input };
  const [user, reply] = storedRun("r1", 0);
  const asked = [user, { ...reply, content: { type: "assistant" as const, events: [call] } }];
  hq.c2 = bootstrap({ messages: asked }, dates);
  await show(dates);
  fireEvent.click(screen.getByRole("radio", { name: "A" }));
  fireEvent.click(screen.getByRole("button", { name: "Submit" }));
  await after(20);
  expect(screen.getByText("Rate limit reached.")).toBeTruthy();
  hq.c2 = bootstrap({ messages: [...asked, ...storedRun("r2", 2)], throughSeq: 4 }, dates);
  const { invalidateConversation } = useChatStore.getState();
  await act(() => invalidateConversation({ type: "changed", conversation: EVERY_CONVERSATION }));
  await after(20);
  expect(screen.queryByText("Rate limit reached.")).toBeNull();
});

test("a question that a queued message has replied to takes no answer any more", async () => {
  const { hq } = await openChat();
  const options = [{ label: "A table" }, { label: "A text" }];
  const input = { questions: [{ question: "Which?", options }] };
  const call = { type: "tool_use_start", id: "q1", name: "ask_user_question", input };
  const [user, reply] = storedRun("r1", 0);
  const asked = [user, { ...reply, content: { type: "assistant" as const, events: [call] } }];
  const queued = pendingInput("A table");
  hq.c2 = bootstrap({ messages: asked, pendingInputs: [queued] }, dates);
  await show(dates);
  expect(screen.getByRole("button", { name: "Submit" })).toBeTruthy();

  const sent = { ...delivered(1, queued, "r2"), conversationId: "c2" };
  await act(() => useChatStore.getState().applyFrame(sent));
  const { runId, segmentTurnId: turnId, userMessageId, assistantMessageId } = sent;
  const [next, answer] = storedRun(runId, 2);
  const messages = [
    ...asked,
    { ...next, id: userMessageId, turnId, deliveryKind: "follow_up" as const },
    { ...answer, id: assistantMessageId, turnId },
  ];
  const pendingInputs = [{ ...sent.input, runId, userMessageId, assistantMessageId }];
  hq.c2 = bootstrap({ messages, pendingInputs, throughSeq: 1 }, { ...dates, revision: 2 });
  const conversation = { id: "c2", origin: "gateway" } as const;
  await act(() =>
    useChatStore.getState().invalidateConversation({ type: "changed", conversation }),
  );
  expect(screen.queryByRole("button", { name: "Submit" })).toBeNull();
  expect(screen.getByText("Replied in chat")).toBeTruthy();
});

test("in a chat that was left open one can write before the chats load, and reads why they don't", async () => {
  await openChat({ chatListConversations: () => Promise.reject(new Error("Disk full.")) });
  // A start brings the open chat back before there is a list.
  act(() => useChatStore.setState({ conversations: [] }));
  await after(2000);
  screen.getByText("Your chats did not load. Disk full.");
  expect(messageBox().disabled).toBe(false);
  // News of the open chat alone brings no list.
  const { invalidateConversation } = useChatStore.getState();
  await act(() => invalidateConversation({ type: "changed", conversation: refOf(plans.id) }));
  expect(selectedTab()).toBe("Plans");
  screen.getByText("Your chats did not load. Disk full.");
});
