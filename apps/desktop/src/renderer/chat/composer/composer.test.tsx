// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { ConversationBootstrap } from "../../../shared/conversations.ts";
import { refOf } from "../../chat-state/conversation-keys.ts";
import { bootstrap, c1, done, listOf } from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useUIStore } from "../../lib/ui-store.ts";
import {
  dates,
  messageBox,
  openChat,
  plans,
  press,
  show,
  write,
} from "../../testing/open-chat.tsx";
import { after, type OpenWindow } from "../../testing/open-window.tsx";
import { draftFor } from "./conversation-drafts.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const running = { status: "running", activeTurnId: "run" } as const;

test("Return sends, but not while an input method uses it", async () => {
  const chat = await openChat();
  messageBox().focus();
  write("  Hello ");
  await press("Enter", { isComposing: true });
  await press("Enter", { keyCode: 229 });
  await press("Enter", { shiftKey: true });
  expect(chat.sent()).toEqual([]);
  await press("Enter");
  expect(chat.sent()).toEqual(["Hello"]);
  expect(messageBox().value).toBe("");
  expect(screen.getByText("Hello")).toBeTruthy();
});

test("the button sends too, and leaves the keyboard to the message box", async () => {
  const chat = await openChat();
  write("Hello");
  const button = screen.getByRole("button", { name: "Send message" });
  button.focus();
  fireEvent.click(button);
  await after(20);
  expect(chat.sent()).toEqual(["Hello"]);
  expect(document.activeElement).toBe(messageBox());
});

test("what is typed while a reply is being stopped stands in the message box", async () => {
  const chat = await openChat({ chatCancel: () => {} });
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  const stop = screen.getByRole("button", { name: "Cancel response" });
  stop.focus();
  fireEvent.click(stop, { detail: 1 });
  expect(document.activeElement).toBe(messageBox());
});

test("whoever has left a reply that was to stop hears that the HQ can't be told", async () => {
  const chat = await openChat({ chatCancel: () => {} });
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  fireEvent.click(screen.getByRole("button", { name: "Cancel response" }));
  await show(plans);
  const issue = {
    kind: "repair_required",
    message: "Reconnect this HQ.",
    retryable: false,
  } as const;
  const { handleConnectionIssue } = useChatStore.getState();
  act(() => handleConnectionIssue({ conversation: refOf(dates.id), ...issue }));
  await after(20);
  screen.getByText("Stopping the reply in “Dates”: Reconnect this HQ.");
  expect(useChatStore.getState().conversationOwnersByConversation).not.toHaveProperty(dates.id);
});

test.each([
  [
    "was deleted elsewhere",
    () =>
      useChatStore.getState().invalidateConversation({ type: "deleted", conversation: refOf(c1) }),
  ],
  ["belongs to the last HQ", (emit: OpenWindow["emit"]) => emit("onHqSwitched")],
])("the end of a sentence whose chat %s isn't written into the next one", async (_, leave) => {
  const { emit } = await openChat();
  for (const chat of [dates, plans]) await show(chat);
  messageBox().focus();
  write("Tell Ada");
  fireEvent(messageBox(), new InputEvent("input", { bubbles: true }));
  await act(async () => leave(emit));
  await after(1000);
  if (!screen.queryByRole("textbox", { name: "Message" })) await show(dates);
  for (const key of ["t", "Enter", "T"]) await press(key);
  expect(document.activeElement).not.toBe(messageBox());
  await press("Escape");
  await press("t");
  expect(document.activeElement).toBe(messageBox());
});

test("how a message reaches a reply is not asked again, unasked, once the next one runs", async () => {
  const chat = await openChat();
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  messageBox().focus();
  write("Hello");
  await press("Enter", { ctrlKey: true });
  expect(screen.getByRole("dialog").textContent).toContain("A response is in progress");
  const end = { ...done("run", 1), conversationId: dates.id };
  await act(() => useChatStore.getState().applyFrame(end));
  await after(20);
  chat.hq.c2 = bootstrap({ throughSeq: 1 }, dates);
  await press("Enter");
  write("S");
  expect(chat.sent()).toEqual(["Hello"]);
  expect(screen.getByRole("button", { name: "Cancel response" })).toBeTruthy();
  expect(screen.queryByRole("dialog")).toBeNull();
});

test("where Return breaks the line, only Ctrl+Shift+Return asks what the next letters would answer", async () => {
  const chat = await openChat({ chatEnqueueInput: () => new Promise(() => {}) });
  act(() => useUIStore.setState({ composerReturnKeySends: false }));
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  messageBox().focus();
  write("Hello");
  await press("Enter", { ctrlKey: true });
  expect(messageBox().value).toBe("");
  expect(screen.queryByRole("dialog")).toBeNull();
  write("Again");
  await press("Enter", { ctrlKey: true, shiftKey: true });
  expect(screen.getByRole("dialog")).toBeTruthy();
});

test.each([
  { isLeft: false, isSent: false },
  { isLeft: true, isSent: false },
  { isLeft: false, isSent: true },
  { isLeft: true, isSent: true },
])("a coming chat gets what is typed for it (%j)", async ({ isLeft, isSent }) => {
  const made = Promise.withResolvers<typeof plans>();
  const chat = await openChat({ chatCreateConversation: () => made.promise });
  write("To the old one");
  const begin = async () => {
    act(() => void useChatStore.getState().createConversation("a1"));
    await after(20);
  };
  await begin();
  expect(messageBox().value).toBe("");
  messageBox().focus();
  write("Hello");
  if (isSent) await press("Enter");
  if (isSent) write("again");
  const field = messageBox();
  if (isLeft) await show(dates);
  const next = { ...plans, id: "c3", title: "New Conversation", lastSeq: 0 };
  chat.hq.c3 = bootstrap({}, next);
  await act(async () => made.resolve(next));
  await after(20);
  if (isLeft) await begin();
  expect(messageBox().value).toBe(isSent ? "again" : "Hello");
  // An input method may be in the middle of a word.
  if (!isLeft) expect(messageBox()).toBe(field);
  expect(chat.sent()).toEqual(isSent ? ["Hello"] : []);
  await show(plans);
  expect(messageBox().value).toBe("To the old one");
});

test("a coming chat gets what is typed also while the list of chats is still read", async () => {
  let read: BridgeApi["chatListConversations"] = async () => listOf([plans, dates]);
  await openChat({ chatListConversations: (...page) => read(...page) });
  read = () => new Promise(() => {});
  const { loadConversations, createConversation } = useChatStore.getState();
  act(() => void loadConversations());
  act(() => void createConversation("a1"));
  write("Hello");
  await show(plans);
  expect(messageBox().value).toBe("");
});

test.each([
  { from: "itself", isOn: true, left: "Hello world" },
  { from: "another one", isOn: false, left: "Hello\n\nworld" },
])("an unused chat that is asked for from $from keeps all words", async ({ isOn, left }) => {
  const unused = { ...plans, id: "c3", lastSeq: 0 };
  const isRead = Promise.withResolvers<void>();
  let reading = Promise.resolve();
  const chatListConversations = () => reading.then(() => listOf([unused, plans]));
  const chatCreateConversation = vi.fn<BridgeApi["chatCreateConversation"]>();
  const chat = await openChat({ chatListConversations, chatCreateConversation });
  chat.hq.c3 = bootstrap({}, unused);
  await show(unused);
  write("Hello");
  if (!isOn) await show(plans);
  const field = messageBox();
  reading = isRead.promise;
  const { loadConversations, createConversation } = useChatStore.getState();
  act(() => void loadConversations());
  act(() => void createConversation("a1"));
  write(isOn ? `${messageBox().value} world` : "world");
  messageBox().focus();
  if (isOn) await press("Enter");
  isRead.resolve();
  await after(20);
  if (!isOn) await press("Enter");
  expect(chat.sent()).toEqual([left]);
  expect(chatCreateConversation).not.toHaveBeenCalled();
  // Another field would have lost the caret and what can be undone.
  expect(messageBox() === field).toBe(isOn);
});

test("what is typed for a coming chat leaves alone what stands in an older unused one", async () => {
  const made = Promise.withResolvers<never>();
  const chat = await openChat({ chatCreateConversation: () => made.promise });
  const { createConversation } = useChatStore.getState();
  act(() => void createConversation("a1").catch(() => {}));
  await after(20);
  write("Hello");
  made.reject(new Error("Busy"));
  await after(20);
  const older = { ...plans, id: "c3", lastSeq: 0 };
  chat.hq.c3 = bootstrap({}, older);
  draftFor("c3").setState({ text: "Written long ago" });
  await show(older);
  expect(messageBox().value).toBe("Written long ago");
});

test("each chat keeps what is written in it until the HQ doesn't have it any more", async () => {
  const { hq } = await openChat();
  write("for the plans");
  await show(dates);
  expect(messageBox().value).toBe("");
  write("for the dates");
  await show(plans);
  expect(messageBox().value).toBe("for the plans");
  delete hq.c2;
  const conversation = { id: "c2", origin: "gateway" } as const;
  const { invalidateConversation } = useChatStore.getState();
  await act(() => invalidateConversation({ type: "changed", conversation }));
  expect(draftFor("c2").getState().text).toBe("");
});

test("first words go out although their chat was left before it was open", async () => {
  const reading = Promise.withResolvers<ConversationBootstrap>();
  const chat = await openChat({
    chatGetInitialState: async ({ id }) =>
      id === dates.id ? reading.promise : bootstrap({}, plans),
  });
  void useChatStore.getState().selectConversation(dates.id);
  await after(20);
  messageBox().focus();
  write("Hello");
  await press("Enter");
  await show(plans);
  reading.resolve(bootstrap({}, dates));
  await after(20);
  expect(chat.sent()).toEqual(["Hello"]);
  const held = useChatStore.getState().conversationOwnersByConversation;
  expect(Object.keys(held)).toEqual(["c1"]);
});
