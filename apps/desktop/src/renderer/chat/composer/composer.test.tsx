// @vitest-environment happy-dom
import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, type Mock, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { type ConversationBootstrap, EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import { draftOwner } from "../../chat-state/conversation-keys.ts";
import {
  accepted,
  bootstrap,
  done,
  listOf,
  pendingInput,
  storedRun,
} from "../../chat-state/testing/fixtures.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft, readDraft } from "../../hq-state/drafts.ts";
import {
  dates,
  messageBox,
  openChat,
  plans,
  press,
  show,
  write,
} from "../../testing/open-chat.tsx";
import { after } from "../../testing/open-window.tsx";
import { draftFor } from "./conversation-drafts.ts";
import { writeText } from "./draft.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const running = { status: "running", activeTurnId: "run" } as const;
const refusal = (code: string, details?: object) => ({
  orvantaChatIpcFailure: true,
  error: { message: "Refused", apiError: { code, error: "Refused", retryable: false, details } },
});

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

test("the user is asked about a message only after a pause in writing, here or elsewhere", async () => {
  let refuse = (_: unknown) => {};
  const chat = await openChat({
    chatEnqueueInput: () => new Promise((_, reject) => (refuse = reject)),
  });
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  messageBox().focus();
  write("maybe");
  await press("Enter");
  write("maybe a");
  refuse(refusal("delivery_choice_required", { confidence: 0.4 }));
  await after(500);
  write("maybe al");
  await after(500);
  expect(screen.queryByRole("dialog")).toBeNull();
  const search = document.body.appendChild(document.createElement("input"));
  search.focus();
  await after(1000);
  expect(screen.queryByRole("dialog")).toBeNull();
  search.remove();
  act(() => messageBox().focus());
  expect(screen.getByRole("dialog")).toBeTruthy();
});

test.each([
  ["after", true],
  ["before", false],
])("a question that comes %s the user is back in its chat is asked there", async (_, isBack) => {
  let refuse = (_: unknown) => {};
  const chat = await openChat({
    chatEnqueueInput: () => new Promise((_, reject) => (refuse = reject)),
  });
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  messageBox().focus();
  write("maybe");
  await press("Enter");
  await show(plans);
  if (isBack) await show(dates);
  refuse(refusal("delivery_choice_required", { confidence: 0.4 }));
  await after(20);
  expect(screen.queryByRole("dialog") !== null).toBe(isBack);
  if (!isBack) await show(dates);
  expect(screen.getByRole("dialog")).toBeTruthy();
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
  if (isSent) write("Hello again");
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
  writeText(draftFor("gateway:c3"), "Written long ago");
  await show(older);
  expect(messageBox().value).toBe("Written long ago");
});

test.each([
  { typed: "Hello again", left: "again" },
  { typed: "Bye", left: "Bye" },
])("the bubble stands before the HQ answers, and of '$typed' stays '$left'", async (meanwhile) => {
  let accept = () => {};
  await openChat({
    chatSend: (_, turn) => new Promise((resolve) => (accept = () => resolve(accepted(turn, 1)))),
  });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  const bubble = screen.getByText("Hello", { selector: "p" });
  write(meanwhile.typed);
  accept();
  await after(20);
  expect(messageBox().value).toBe(meanwhile.left);
  expect(bubble.isConnected).toBe(true);
});

test("a sent message leaves the box without disturbing the word that is written behind it", async () => {
  let answer = (_: ReturnType<typeof accepted>) => {};
  await openChat({ chatSend: () => new Promise((resolve) => (answer = resolve)) });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  write("Hello にほん");
  messageBox().setSelectionRange(7, 7);
  fireEvent.compositionStart(messageBox());
  answer(accepted("run", 1));
  await after(20);
  expect(messageBox().value).toBe("Hello にほん");
  fireEvent.compositionEnd(messageBox());
  await after(20);
  expect(messageBox().value).toBe("にほん");
  expect(messageBox().selectionStart).toBe(1);
});

test("a refused message stays where it was written, with the reason", async () => {
  await openChat({ chatSend: () => Promise.reject(refusal("unavailable", {})) });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  expect(messageBox().value).toBe("Hello");
  expect(screen.getByRole("alert").textContent).toContain("Refused");
  fireEvent.click(screen.getByRole("button", { name: "Dismiss" }));
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a refused message is told also to whoever has gone on to another chat", async () => {
  let refuse = (_: unknown) => {};
  await openChat({ chatSend: () => new Promise((_, reject) => (refuse = reject)) });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  await show(dates);
  refuse(refusal("unavailable"));
  await after(20);
  screen.getByText("Your message in “Plans”: Refused");
});

test("a message that comes after the beginning of a reply elsewhere is left to the HQ", async () => {
  const enqueue = vi.fn<BridgeApi["chatEnqueueInput"]>(() => new Promise(() => {}));
  await openChat({
    chatSend: () => Promise.reject(refusal("conversation_busy", {})),
    chatEnqueueInput: enqueue,
  });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  expect(enqueue.mock.calls.map(([, { text }]) => text)).toEqual(["Hello"]);
  expect(screen.queryByRole("alert")).toBeNull();
});

test("a message about which the HQ asks once the reply has ended goes out without the question", async () => {
  let refuse = (_: unknown) => {};
  const chat = await openChat({
    chatEnqueueInput: () => new Promise((_, reject) => (refuse = reject)),
  });
  const busy = { ...dates, id: "c4", ...running };
  chat.hq.c4 = bootstrap({ throughSeq: 3 }, busy);
  await show(busy);
  messageBox().focus();
  write("maybe");
  await press("Enter");
  write("maybe and more");
  const end = { ...done("run", 4), conversationId: "c4" };
  await act(() => useChatStore.getState().applyFrame(end));
  refuse(refusal("delivery_choice_required", { confidence: 0.4 }));
  await after(2000);
  expect(chat.sent()).toEqual(["maybe"]);
  expect(messageBox().value).toBe("and more");
  expect(screen.queryByRole("dialog")).toBeNull();
});

test.each([
  { typed: "Hello", rest: [] },
  { typed: "Hello again", rest: ["again"] },
])("'$typed' goes out where the HQ never answered 'Hello'", async ({ typed, rest }) => {
  const chatSend = vi.fn<BridgeApi["chatSend"]>(() => new Promise(() => {}));
  const chatEnqueueInput = vi.fn<BridgeApi["chatEnqueueInput"]>(() => new Promise(() => {}));
  await openChat({ chatSend, chatEnqueueInput, chatArrives: () => new Promise(() => {}) });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  await after(30_000);
  expect(screen.getByRole("alert").textContent).toContain("has not confirmed this message yet");
  const answer = Promise.withResolvers<ReturnType<typeof accepted>>();
  chatSend.mockReturnValue(answer.promise);
  write(typed);
  await press("Enter");
  await after(30_000);
  expect(screen.getAllByText("Hello", { selector: "p" })).toHaveLength(1);
  const [first, again] = chatSend.mock.calls;
  expect(again).toEqual(first);
  answer.resolve(accepted(first?.[1] ?? "", 1));
  await after(20);
  expect(chatSend).toHaveBeenCalledTimes(2);
  expect(chatEnqueueInput.mock.calls.map(([, { text }]) => text)).toEqual(rest);
  expect(messageBox().value).toBe(rest.join());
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
  expect(draftFor("gateway:c2").getState().text).toBe("");
});

const superseded = {
  orvantaChatIpcFailure: true,
  error: { kind: "superseded", message: "Superseded" },
};

const closed = { orvantaChatIpcFailure: true, error: { message: "Rate limit reached." } };

/** What cuts an answer off; the chats are read again after it. */
async function reachHqAnew(): Promise<void> {
  const { invalidateConversation } = useChatStore.getState();
  await act(() => invalidateConversation({ type: "changed", conversation: EVERY_CONVERSATION }));
  await after(20);
}

/** What the HQ knows of the first message sent, although its answer was lost. */
const withRunOf = ({ mock }: Mock<BridgeApi["chatSend"]>) =>
  bootstrap({ messages: storedRun(mock.calls[0]?.[1] ?? "", 1, "Hello"), throughSeq: 3 }, plans);

test.each([
  { typed: "Hello", left: "" },
  { typed: "Hello again", left: "again" },
  { typed: "Hello again", later: "Hello again and again", left: "again and again" },
  { typed: "Hell", later: "Hello", left: "" },
])("a message whose answer was cut off is found, and of '$typed' stays '$left'", async (given) => {
  const answer = Promise.withResolvers<never>();
  const chatSend = vi.fn<BridgeApi["chatSend"]>(() => answer.promise);
  const chat = await openChat({ chatSend });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  write(given.typed);
  answer.reject(superseded);
  await after(20);
  if (given.later) write(given.later);
  await press("Enter");
  expect(chatSend).toHaveBeenCalledOnce();
  chat.hq.c1 = withRunOf(chatSend);
  await reachHqAnew();
  expect(messageBox().value).toBe(given.left);
  expect(screen.queryByRole("alert")).toBeNull();
});

test("so is one that was cut off by a look at another HQ", async () => {
  const chatSend = vi.fn<BridgeApi["chatSend"]>(() => Promise.reject(superseded));
  const chat = await openChat({ chatSend });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  chat.hq.c1 = withRunOf(chatSend);
  act(() => chat.emit("onHqSwitched"));
  await after(20);
  await show(plans);
  expect(messageBox().value).toBe("");
});

test("who has left a chat hears that his message there was cut off and is lost", async () => {
  const answer = Promise.withResolvers<never>();
  await openChat({ chatSend: () => answer.promise });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  await show(dates);
  answer.reject(superseded);
  await reachHqAnew();
  screen.getByText("Your message in “Plans”: HQ did not confirm this. Try again.");
  const held = useChatStore.getState().conversationOwnersByConversation;
  expect(Object.keys(held)).toEqual(["gateway:c2"]);
});

test("of a message that was on its way at a reload stays what was written behind it", async () => {
  const chatSend = vi.fn<BridgeApi["chatSend"]>(() => new Promise(() => {}));
  const chat = await openChat({ chatSend });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  write("Hello again");
  // A chat that this page hasn't drawn yet stands for the same one in the next page.
  const anew = { ...plans, id: "anew" };
  const kept = readDraft(draftKey("conversation:gateway:c1", "message"), {
    text: "",
    sentAs: null,
  });
  keepDraft(draftKey("conversation:gateway:anew", "message"), kept);
  chat.hq.anew = { ...withRunOf(chatSend), conversation: anew };
  await show(anew);
  expect(messageBox().value).toBe("again");
});

test("a message whose socket closed before the answer leaves the box when it turns out to be there", async () => {
  const chatSend = vi.fn<BridgeApi["chatSend"]>(() => Promise.reject(closed));
  const chat = await openChat({ chatSend });
  messageBox().focus();
  write("Hello");
  await press("Enter");
  // The bubble of a second try is no arrival.
  await press("Enter");
  expect(messageBox().value).toBe("Hello");
  expect(screen.getByRole("alert").textContent).toContain("Rate limit reached.");

  // What begins with the same words behind it was not sent, though the message was twice.
  write("Hello Hello");
  chat.hq.c1 = withRunOf(chatSend);
  await show(dates);
  await show(plans);
  expect(messageBox().value).toBe("Hello");
  expect(screen.queryByRole("alert")).toBeNull();
});

test.each(["is lost", "never comes"])(
  "nothing is said against a message that is there already when its answer %s",
  async (how) => {
    const answer = Promise.withResolvers<never>();
    const chatSend = vi.fn<BridgeApi["chatSend"]>(() => answer.promise);
    const chat = await openChat({ chatSend });
    messageBox().focus();
    write("Hello");
    await press("Enter");
    chat.hq.c1 = withRunOf(chatSend);
    await reachHqAnew();
    expect(messageBox().value).toBe("");
    if (how === "is lost") answer.reject(closed);
    await after(30_000);
    expect(screen.queryByRole("alert")).toBeNull();
  },
);

test.each([
  { text: "Hello", sent: {}, left: "" },
  { text: "Hello again", sent: { text: "Hello", pictures: 0 }, left: "again" },
])("of '$text', what left before the page ended leaves the box when it is there", async (given) => {
  const { text, sent, left } = given;
  const chat = await openChat();
  const command = { behavior: "send", inputId: "run", commandId: "command", activeTurnId: null };
  const sentAs = { ...command, ...sent };
  keepDraft(draftKey(draftOwner("gateway:c2"), "message"), { text, sentAs });
  chat.hq.c2 = bootstrap({ messages: storedRun("run", 1, "Hello"), throughSeq: 3 }, dates);
  await show(dates);
  expect(messageBox().value).toBe(left);
});

test.each([
  { arrives: true, sent: "again" },
  { arrives: false, sent: "Hello again" },
  { arrives: false, isThere: true, sent: "again" },
])(
  "what is written behind a message still on its way after a reload waits for that (%j)",
  async (given) => {
    const arrival = Promise.withResolvers<boolean>();
    const chat = await openChat({ chatArrives: () => arrival.promise });
    const sentAs = { behavior: "send", inputId: "run", commandId: "command", activeTurnId: null };
    keepDraft(draftKey(draftOwner("gateway:c2"), "message"), { text: "Hello", sentAs });
    await show(dates);
    messageBox().focus();
    write("Hello again");
    await press("Enter");
    expect(chat.sent()).toEqual([]);
    const messages = given.isThere ? storedRun("run", 1, "Hello") : [];
    chat.hq.c2 = bootstrap({ messages, throughSeq: 3 }, dates);
    arrival.resolve(given.arrives);
    await after(20);
    expect(chat.sent()).toEqual([given.sent]);
    expect(messageBox().value).toBe("");
  },
);

test.each([
  { typed: "Hello", left: "" },
  { typed: "Hello again", left: "again" },
])(
  "as its chat opens again and a sent message is there, of '$typed' Return sends '$left'",
  async ({ typed, left }) => {
    const chatSend = vi.fn<BridgeApi["chatSend"]>(() => Promise.reject(closed));
    const chatEnqueueInput = vi.fn<BridgeApi["chatEnqueueInput"]>(() => new Promise(() => {}));
    const reading = Promise.withResolvers<ConversationBootstrap>();
    let read = async (id: string) => bootstrap({}, { ...dates, id });
    const chat = await openChat({
      chatSend,
      chatEnqueueInput,
      chatGetInitialState: ({ id }) => read(id),
    });
    messageBox().focus();
    write("Hello");
    await press("Enter");
    await show(dates);
    const activeTurnId = chatSend.mock.calls[0]?.[1] ?? "";
    const conversation = { ...plans, ...running, activeTurnId, revision: 2 };
    const arrived = { ...withRunOf(chatSend), conversation };
    chat.hq.c1 = arrived;
    await act(() => useChatStore.getState().loadConversations());
    read = () => reading.promise;
    const shown = show(plans);
    await after(20);
    messageBox().focus();
    write(typed);
    await press("Enter");
    reading.resolve(arrived);
    await shown;
    expect(chatSend).toHaveBeenCalledOnce();
    expect(chatEnqueueInput.mock.calls.map(([, { text }]) => text).join()).toBe(left);
    expect(messageBox().value).toBe(left);
    expect(screen.queryByRole("alert")).toBeNull();
  },
);

test.each([{ tries: ["Hello"] }, { tries: ["Hello", "Hello you"] }])(
  "a message that the HQ takes only as more words follow stands there once (%j)",
  async (given) => {
    const chatSend = vi.fn<BridgeApi["chatSend"]>(() => Promise.reject(closed));
    const chatEnqueueInput = vi.fn<BridgeApi["chatEnqueueInput"]>(() => new Promise(() => {}));
    const chat = await openChat({ chatSend, chatEnqueueInput });
    messageBox().focus();
    for (const text of given.tries) {
      write(text);
      await press("Enter");
      await reachHqAnew();
    }
    chatSend.mockImplementation(async () => {
      const activeTurnId = chatSend.mock.calls[0]?.[1] ?? "";
      const conversation = { ...plans, ...running, activeTurnId, revision: 2 };
      chat.hq.c1 = { ...withRunOf(chatSend), conversation };
      throw refusal("conversation_busy", {});
    });
    write("Hello you again");
    await press("Enter");
    expect(chatEnqueueInput.mock.calls.map(([, { text }]) => text)).toEqual(["you again"]);
    expect(messageBox().value).toBe("you again");
  },
);

test("so does one that the HQ takes only while the user is asked about the longer one", async () => {
  const enqueue = vi
    .fn<BridgeApi["chatEnqueueInput"]>(() => new Promise(() => {}))
    .mockRejectedValueOnce(closed)
    .mockRejectedValueOnce(refusal("delivery_choice_required", {}));
  const chat = await openChat({ chatEnqueueInput: enqueue });
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  messageBox().focus();
  write("Hello");
  await press("Enter");
  await reachHqAnew();
  write("Hello again");
  await press("Enter");
  await after(2000);
  const { inputId = "" } = enqueue.mock.calls[0]?.[1] ?? {};
  const pendingInputs = [pendingInput(inputId, { text: "Hello" })];
  chat.hq.c2 = bootstrap({ pendingInputs, throughSeq: 3 }, { ...dates, ...running });
  await press("s");
  expect(enqueue.mock.calls.map(([, { text }]) => text)).toEqual(["Hello", "Hello again", "again"]);
});

test("first words go out although their chat was left before it was open", async () => {
  const reading = Promise.withResolvers<ConversationBootstrap>();
  const chat = await openChat({
    chatGetInitialState: async ({ id }) =>
      id === dates.id ? reading.promise : bootstrap({}, plans),
  });
  void useChatStore.getState().selectConversation({ id: dates.id, origin: "gateway" });
  await after(20);
  messageBox().focus();
  write("Hello");
  await press("Enter");
  await show(plans);
  reading.resolve(bootstrap({}, dates));
  await after(20);
  expect(chat.sent()).toEqual(["Hello"]);
  const held = useChatStore.getState().conversationOwnersByConversation;
  expect(Object.keys(held)).toEqual(["gateway:c1"]);
});

test.each([
  { what: "that the HQ still holds", has: ["own"], left: "" },
  { what: "that was delivered meanwhile", delivered: 1, left: "" },
  { what: "that is lost", left: "Hello" },
  { what: "that is lost, like one that waits", first: true, has: ["first"], left: "Hello" },
  { what: "that is lost, like one that was delivered", first: true, delivered: 1, left: "Hello" },
  { what: "that was delivered after one like it", first: true, delivered: 2, left: "" },
])(
  "a queued message whose answer was cut off isn't taken for another: one $what",
  async ({ first, has = [], delivered = 0, left }) => {
    const enqueue = vi.fn<BridgeApi["chatEnqueueInput"]>(() => Promise.reject(superseded));
    const chat = await openChat({ chatEnqueueInput: enqueue });
    const queued = (id: string) => pendingInput(id, { text: "Hello" });
    const pendingInputs = first ? [queued("first")] : [];
    chat.hq.c2 = bootstrap({ pendingInputs }, { ...dates, ...running });
    await show(dates);
    messageBox().focus();
    write("Hello");
    await press("Enter");
    const own = enqueue.mock.calls[0]?.[1].inputId ?? "";
    const messages = ["a run of the HQ's", "its next run"]
      .slice(0, delivered)
      .flatMap((run, index) => storedRun(run, 1 + 2 * index, "Hello"))
      .map((message) => ({ ...message, deliveryKind: "follow_up" as const }));
    chat.hq.c2 = bootstrap(
      {
        messages,
        pendingInputs: has.map((id) => queued(id === "own" ? own : id)),
        throughSeq: 3,
      },
      dates,
    );
    await reachHqAnew();
    expect(messageBox().value).toBe(left);
  },
);

const [same, another] = ["the same command", "a new command"];

test.each([
  { what: "a message", goes: same },
  { what: "a message that was changed", edit: "Hello!", goes: another },
  { what: "a message that was refused", failure: refusal("unavailable", {}), goes: another },
  { what: "a message while another reply runs", later: running, goes: another },
  { what: "a queued message", first: running, later: running, goes: same },
  { what: "a queued message after the reply", first: running, goes: same },
  { what: "a queued message in another way", first: running, later: running, way: "f", goes: same },
  { what: "a steer", first: running, firstWay: "s", later: running, goes: same },
  { what: "a steer after its reply", first: running, firstWay: "s", goes: same },
])("sent again, $what goes out as $goes", async (given) => {
  const { first = {}, later = {}, firstWay, way, edit, failure = superseded, goes } = given;
  const chatSend = vi.fn<BridgeApi["chatSend"]>(() => Promise.reject(failure));
  const enqueue = vi.fn<BridgeApi["chatEnqueueInput"]>(() => Promise.reject(failure));
  const chat = await openChat({ chatSend, chatEnqueueInput: enqueue });
  const send = async (chosen?: string) => {
    messageBox().focus();
    await press("Enter", { ctrlKey: chosen !== undefined });
    if (chosen) await press(chosen);
  };
  chat.hq.c2 = bootstrap({}, { ...dates, ...first });
  await show(dates);
  write("Hello");
  await send(firstWay);
  chat.hq.c2 = bootstrap({}, { ...dates, revision: 2, ...later });
  await reachHqAnew();
  if (edit) write(edit);
  await send(way);

  const tries = [
    ...chatSend.mock.calls.map(([, commandId, text]) => ({ commandId, text })),
    ...enqueue.mock.calls.map(([, request]) => request),
  ];
  expect(tries).toHaveLength(2);
  expect(new Set(tries.map(({ commandId }) => commandId)).size).toBe(goes === same ? 1 : 2);
  if (goes === same) expect(tries[1]).toEqual(tries[0]);
});

test("a steer that the HQ turns out never to have taken goes out as a message after its reply", async () => {
  const enqueue = vi
    .fn<BridgeApi["chatEnqueueInput"]>()
    .mockRejectedValueOnce(superseded)
    .mockRejectedValueOnce(refusal("revision_conflict", {}));
  const chat = await openChat({ chatEnqueueInput: enqueue });
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  messageBox().focus();
  write("Hello");
  await press("Enter", { ctrlKey: true });
  await press("s");
  chat.hq.c2 = bootstrap({}, { ...dates, revision: 2 });
  await reachHqAnew();
  messageBox().focus();
  await press("Enter");
  expect(enqueue).toHaveBeenCalledTimes(2);
  expect(chat.sent()).toEqual(["Hello"]);
  expect(messageBox().value).toBe("");
  expect(screen.queryByRole("alert")).toBeNull();
});

test("why a message didn't arrive is told once, and no longer than the link is lost", async () => {
  const chatSend = vi.fn<BridgeApi["chatSend"]>();
  const chat = await openChat({ chatSend });
  const readAgain = async (...texts: string[]) => {
    const messages = texts.flatMap((text, index) => storedRun(text, 2 * index + 1, text));
    chat.hq.c1 = bootstrap({ messages, throughSeq: 3 * texts.length }, plans);
    await reachHqAnew();
  };
  chatSend.mockRejectedValueOnce(closed).mockRejectedValueOnce(superseded);
  messageBox().focus();
  write("Hello");
  await press("Enter");
  expect(screen.getByRole("alert").textContent).toContain("Rate limit reached.");
  await readAgain();
  expect(screen.queryByRole("alert")).toBeNull();

  messageBox().focus();
  await press("Enter");
  await readAgain();
  fireEvent.click(screen.getByRole("button", { name: "Dismiss" }));
  await readAgain("Something else");
  expect(screen.queryByRole("alert")).toBeNull();
  expect(messageBox().value).toBe("Hello");
});

test.each([
  ["S", { key: "s", code: "KeyS" }, "steer"],
  ["the key in the place of F on another keyboard", { key: "а", code: "KeyF" }, "followUp"],
  ["Return, on what the HQ suggests", { key: "Enter", code: "Enter" }, "followUp"],
])("the HQ leaves the delivery to the user, who presses %s", async (_, { key, code }, behavior) => {
  const enqueue = vi.fn<BridgeApi["chatEnqueueInput"]>(() =>
    Promise.reject(refusal("delivery_choice_required", { suggested: "followUp", confidence: 0.4 })),
  );
  const chat = await openChat({ chatEnqueueInput: enqueue });
  chat.hq.c2 = bootstrap({}, { ...dates, ...running });
  await show(dates);
  messageBox().focus();
  write("maybe later");
  await press("Enter");
  expect(screen.getByRole("dialog").textContent).toContain("Couldn't route this automatically.");
  await press("Enter", { repeat: true });
  await press(key, { code });
  if (key === "Enter") fireEvent.click(document.activeElement ?? document.body);
  await after(20);
  expect(enqueue.mock.calls.map(([, request]) => request.behavior)).toEqual(["auto", behavior]);
  expect(messageBox().value).toBe("maybe later");
});
