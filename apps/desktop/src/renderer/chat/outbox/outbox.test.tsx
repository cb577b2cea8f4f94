// @vitest-environment happy-dom

import { act, cleanup, fireEvent, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { MobileImage } from "../../../shared/chat-frames.ts";
import {
  type CommandIssue,
  type ConversationBootstrap,
  EVERY_CONVERSATION,
} from "../../../shared/conversations.ts";
import { MESSAGE_PATIENCE_MS } from "../../../shared/message-patience.ts";
import { isComing } from "../../chat-state/coming-chat.ts";
import { refOf } from "../../chat-state/conversation-keys.ts";
import {
  accepted,
  bootstrap,
  c1,
  done,
  inputFrame,
  pendingInput,
  storedRun,
} from "../../chat-state/testing/fixtures.ts";
import { chatsWithWords } from "../../chat-state/unsent.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { draftKey, keepDraft } from "../../drafts/drafts.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { toModelOption } from "../../providers/model-options.ts";
import { failure } from "../../testing/fake-bridge.ts";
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
import { draftFor } from "../composer/conversation-drafts.ts";
import { changeModel } from "../strip/changes.ts";
import { resumeOutbox } from "./carrier.ts";
import { outgoing, useOutbox } from "./outbox.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  cleanup();
  useOutbox.setState({}, true);
  vi.useRealTimers();
});

const running = { status: "running", activeTurnId: "run" } as const;
const refusal = (code: string, details = {}, retryable = false) => ({
  message: "Refused",
  apiError: { code, error: "Refused", retryable, details },
});
const lost = { message: "Rate limit reached." };

type Send = BridgeApi["chatSend"];
type Enqueue = BridgeApi["chatEnqueueInput"];

async function say(...texts: string[]): Promise<void> {
  messageBox().focus();
  for (const text of texts) {
    write(text);
    await press("Enter");
  }
}

const unsent = () => screen.queryByRole("list", { name: "Not sent yet" });
const choose = (name: string) => {
  fireEvent.click(within(unsent() as HTMLElement).getByRole("button", { name }));
  return after(20);
};

test("Return needn't wait: each message stands in the chat at once and leaves after the one before", async () => {
  const first = Promise.withResolvers<Awaited<ReturnType<Send>>>();
  const chatSend = vi.fn<Send>(() => first.promise);
  let seq = 1;
  const enqueue = vi.fn<Enqueue>(async (_, { inputId, text }) => {
    seq += 1;
    return inputFrame("input_accepted", seq, pendingInput(inputId, { text }));
  });
  await openChat({ chatSend, chatEnqueueInput: enqueue });
  await say("look", "why", "ok");
  write("half a wo");
  for (const text of ["look", "why", "ok"]) screen.getByText(text, { selector: "p" });
  expect(enqueue).not.toHaveBeenCalled();
  first.resolve(accepted(chatSend.mock.calls[0]?.[1] ?? "", 1));
  await after(20);
  expect(chatSend).toHaveBeenCalledOnce();
  expect(enqueue.mock.calls.map(([, { text }]) => text)).toEqual(["why", "ok"]);
  expect(messageBox().value).toBe("half a wo");
  expect(unsent()).toBeNull();
});

test("a refused message comes back with those behind it, apart from what is being written", async () => {
  const answer = Promise.withResolvers<never>();
  const chatSend = vi.fn<Send>(() => answer.promise);
  await openChat({ chatSend });
  await say("one", "two");
  write("three");
  answer.reject(refusal("unavailable"));
  await after(20);
  within(unsent() as HTMLElement).getByText("Refused");
  expect(messageBox().value).toBe("three");
  expect(chatSend).toHaveBeenCalledOnce();

  chatSend.mockImplementation(async (_, turn) => accepted(turn, 1));
  await choose("Send again");
  expect(chatSend.mock.calls.map(([, , text]) => text)).toEqual(["one", "one"]);
  expect(new Set(chatSend.mock.calls.map(([, turn]) => turn)).size).toBe(2);
});

test.each([
  ["elsewhere waits for the agent's next one", false],
  ["here goes with it", true],
])("what was not sent in a chat that is deleted %s", async (_, isOwn) => {
  const tell = () =>
    useChatStore.getState().invalidateConversation({ type: "deleted", conversation: refOf(c1) });
  const chatSend = () => new Promise<never>(() => {});
  await openChat({ chatSend, chatDeleteConversation: async () => {} });
  for (const chat of [dates, plans]) await show(chat);
  await say("one");
  write("two");
  await act(() => (isOwn ? useChatStore.getState().deleteConversation(c1) : tell()));
  await after(20);
  const [next = ""] = chatsWithWords().filter(isComing);
  const waiting = [...outgoing(next).map(({ text }) => text), draftFor(next).getState().text];
  expect(waiting).toEqual(isOwn ? [""] : ["one", "two"]);
  expect(outgoing("c1")).toEqual([]);
  expect(
    screen.queryByText(/^“Plans” was deleted elsewhere\. Your unsent message is kept/) === null,
  ).toBe(isOwn);
});

test("a message that is taken back to be changed never goes out as it was", async () => {
  const answer = Promise.withResolvers<never>();
  const chatWithdraw = vi.fn<BridgeApi["chatWithdraw"]>(() => answer.reject(lost));
  const chatSend = vi.fn<Send>(() => answer.promise);
  await openChat({ chatSend, chatWithdraw });
  await say("Order ten");
  write("Thanks");
  expect(unsent()).toBeNull();
  await after(11_000);
  expect(unsent()?.textContent).toContain("has not confirmed this message yet");
  expect(screen.getAllByText("Order ten")).toHaveLength(1);
  await choose("Edit");
  expect(messageBox().value).toBe("Order ten\n\nThanks");
  expect(chatWithdraw.mock.calls).toEqual([[chatSend.mock.calls[0]?.[1]]]);
  expect(screen.queryByText("Order ten", { selector: "p" })).toBeNull();
  await after(MESSAGE_PATIENCE_MS);
  expect(chatSend).toHaveBeenCalledOnce();
});

test.each([
  ["whose answer is lost", lost],
  ["that an overloaded HQ refuses", refusal("unavailable", {}, true)],
])("a message %s is asked for with the very same command", async (_, failure) => {
  const chatSend = vi.fn<Send>(() => Promise.reject(failure));
  await openChat({ chatSend });
  await say("Hello");
  chatSend.mockImplementation(async (_, turn) => accepted(turn, 1));
  await after(2000);
  const [first, again] = chatSend.mock.calls;
  expect(again).toEqual(first);
  expect(chatSend).toHaveBeenCalledTimes(2);
  expect(screen.getAllByText("Hello", { selector: "p" })).toHaveLength(1);
});

test("a message that its chat shows has arrived, whatever becomes of the answer", async () => {
  const chatSend = vi.fn<Send>(() => new Promise(() => {}));
  const chat = await openChat({ chatSend });
  await say("Hello");
  const run = chatSend.mock.calls[0]?.[1] ?? "";
  chat.hq.c1 = bootstrap({ messages: storedRun(run, 1, "Hello"), throughSeq: 3 }, plans);
  const { invalidateConversation } = useChatStore.getState();
  await act(() => invalidateConversation({ type: "changed", conversation: EVERY_CONVERSATION }));
  await say("Hello");
  expect(chatSend).toHaveBeenCalledTimes(2);
  expect(chatSend.mock.calls[1]?.[1]).not.toBe(run);
});

test("what was sent while the HQ was away goes out when it is back, unless that took too long", async () => {
  const chat = await openChat();
  const turnOnline = (gatewayOnline: boolean) =>
    act(() => useChatStore.setState({ gatewayOnline }));
  turnOnline(false);
  await say("Hello");
  expect(unsent()?.textContent).toContain("Goes out as soon as your HQ is back.");
  turnOnline(true);
  await after(20);
  expect(chat.sent()).toEqual(["Hello"]);
  expect(unsent()).toBeNull();

  turnOnline(false);
  await show(dates);
  await say("Order ten");
  await after(MESSAGE_PATIENCE_MS * 1.2);
  turnOnline(true);
  await after(20);
  expect(chat.sent()).toEqual(["Hello"]);
  within(unsent() as HTMLElement).getByText(/in time/);
});

test("a message comes back where the model that was chosen for it wasn't saved, at once and for no other change", async () => {
  await openChat({ agentsUpdate: () => Promise.reject(new Error("Refused")) });
  act(() => useChatStore.setState({ gatewayOnline: false }));
  const rename = useAgentsStore.getState().rewriteAgent("a1", () => ({ name: "Eva" }));
  rename.catch(() => {});
  await say("Hello");
  await after(20);
  expect(unsent()?.textContent).toContain("as soon as your HQ is back");
  void changeModel("a1", toModelOption({ value: "x/1", label: "One", provider: "x" }, [], []));
  await say("Use that one");
  await after(20);
  expect(unsent()?.textContent).toMatch(/is back.*Use that one.*was not saved/);
});

const reload = () =>
  act(() => {
    useOutbox.setState({}, true);
    resumeOutbox();
  });

test("the next page goes on with what had not arrived, and with the same command", async () => {
  const chatSend = vi.fn<Send>(() => new Promise(() => {}));
  await openChat({ chatSend });
  await say("Hello", "you");
  reload();
  await after(20);
  const [first, again] = chatSend.mock.calls;
  expect(again).toEqual(first);
  screen.getByText("you", { selector: "p" });
});

const picture: MobileImage = { mediaType: "image/png", data: "AAAA" };

test("a message with a picture that can't be read comes back with its others and what is behind it", async () => {
  const reading = Promise.withResolvers<MobileImage>();
  const chat = await openChat();
  act(() => draftFor("c1").setState({ reading: [reading.promise], images: [picture] }));
  await say("Look at these", "What is wrong there?");
  reading.reject(new Error("Unable to read this image."));
  await after(20);
  expect(chat.sent()).toEqual([]);
  expect(unsent()?.querySelectorAll("li img")).toHaveLength(1);
  expect(unsent()?.textContent).toMatch(/Look at these.*Unable to read.*What is wrong there/);
});

test("a message whose pictures the last page could not keep doesn't go out without them", async () => {
  const chat = await openChat();
  act(() => useChatStore.setState({ gatewayOnline: false }));
  act(() => draftFor("c1").setState({ images: [picture] }));
  await say("Look at this", "What is wrong there?");
  const [{ id } = { id: "" }] = outgoing("c1");
  keepDraft(draftKey("conversation:gateway:c1", `outbox ${id} pictures`), "elsewhere");
  reload();
  act(() => useChatStore.setState({ gatewayOnline: true }));
  await after(20);
  expect(chat.sent()).toEqual([]);
  expect(unsent()?.textContent).toMatch(/Look at this.*were kept.*What is wrong there/);
});

test.each([
  ["the HQ", refusal("unauthorized")],
  ["the chat's own line", failure("Refused", "hqKeyRefused")],
])(
  "a message comes back at once where %s doesn't take the key, and stays the same command",
  async (_, refused) => {
    const chatSend = vi.fn<Send>(() => Promise.reject(lost));
    await openChat({ chatSend });
    await say("Hello");
    chatSend.mockImplementation(() => Promise.reject(refused));
    await after(2000);
    await choose("Send again");
    const turns = chatSend.mock.calls.map(([, turn]) => turn);
    expect([turns.length, new Set(turns).size]).toEqual([3, 1]);
  },
);

/** "Hello" may have arrived, and its chat is read once more before it goes out again. */
async function sayHelloAndLoseLink(read: () => Promise<ConversationBootstrap>) {
  const chatSend = vi.fn<Send>(() => Promise.reject(lost));
  let isLost = false;
  const chatGetInitialState = () => (isLost ? read() : Promise.resolve(bootstrap({}, plans)));
  await openChat({ chatSend, chatGetInitialState });
  await say("Hello");
  isLost = true;
  const issue = { kind: "server", message: "Lost", retryable: true } as const;
  act(() => useChatStore.getState().handleConnectionIssue({ conversation: refOf(c1), ...issue }));
  await after(11_000);
  return { chatSend, repairLink: () => (isLost = false) };
}

test("a chat that can't be read tells nothing of a message, which stays the same command", async () => {
  const refuse = () => Promise.reject(refusal("unauthorized"));
  const { chatSend, repairLink } = await sayHelloAndLoseLink(refuse);
  expect(unsent()?.textContent).toContain("Refused");
  repairLink();
  await choose("Send again");
  expect(chatSend).toHaveBeenCalledTimes(2);
  expect(new Set(chatSend.mock.calls.map(([, turn]) => turn)).size).toBe(1);
});

test("a message that is discarded while its chat is read doesn't go out again", async () => {
  const reading = Promise.withResolvers<ConversationBootstrap>();
  const { chatSend } = await sayHelloAndLoseLink(() => reading.promise);
  await choose("Discard message");
  reading.resolve(bootstrap({}, plans));
  await after(2000);
  expect(chatSend).toHaveBeenCalledOnce();
});

test("a question of the HQ takes no key from the next message, and needs no answer after the reply", async () => {
  const enqueue = vi.fn<Enqueue>(() =>
    Promise.reject(refusal("delivery_choice_required", { suggested: "followUp", confidence: 0.4 })),
  );
  const chat = await openChat({ chatEnqueueInput: enqueue });
  chat.hq.c2 = bootstrap({ throughSeq: 3 }, { ...dates, ...running });
  await show(dates);
  await say("maybe later");
  expect(document.activeElement).toBe(messageBox());
  await press("s");
  expect(enqueue).toHaveBeenCalledOnce();
  expect(screen.getAllByText("maybe later")).toHaveLength(1);
  await choose("Steer");
  expect(enqueue.mock.calls.map(([, { behavior }]) => behavior)).toEqual(["auto", "steer"]);
  expect(screen.getByRole("status").textContent).toBe(
    "Not sent yet:\u00a0Couldn't route this automatically.",
  );
  const end = { ...done("run", 4), conversationId: dates.id };
  await act(() => useChatStore.getState().applyFrame(end));
  await after(20);
  expect(chat.sent()).toEqual(["maybe later"]);
});

test("what is written after a stop is the next message, not a part of the reply that ends", async () => {
  const enqueue = vi.fn<Enqueue>(() => new Promise(() => {}));
  const chat = await openChat({ chatEnqueueInput: enqueue, chatCancel: () => {} });
  chat.hq.c2 = bootstrap({ throughSeq: 3 }, { ...dates, ...running });
  await show(dates);
  fireEvent.click(screen.getByRole("button", { name: "Cancel response" }), { detail: 1 });
  await say("Something else");
  const end = { ...done("run", 4, "cancelled"), conversationId: dates.id };
  await act(() => useChatStore.getState().applyFrame(end));
  await after(20);
  expect(enqueue).not.toHaveBeenCalled();
  expect(chat.sent()).toEqual(["Something else"]);
});

test("what is written after a stop that the HQ refuses reaches the reply, which goes on", async () => {
  const enqueue = vi.fn<Enqueue>(() => new Promise(() => {}));
  const chatCancel = vi.fn<BridgeApi["chatCancel"]>();
  const chat = await openChat({ chatEnqueueInput: enqueue, chatCancel });
  chat.hq.c2 = bootstrap({ throughSeq: 3 }, { ...dates, ...running });
  await show(dates);
  fireEvent.click(screen.getByRole("button", { name: "Cancel response" }), { detail: 1 });
  await say("Then hurry up");
  expect(enqueue).not.toHaveBeenCalled();
  const [[conversation, commandId, localDispatchToken] = []] = chatCancel.mock.calls;
  const apiError = { code: "gateway_offline", error: "Not connected", retryable: true };
  const issue = { conversation, commandId, localDispatchToken, kind: "cancel", apiError };
  act(() => useChatStore.getState().handleCommandIssue(issue as CommandIssue));
  await after(20);
  expect(enqueue.mock.calls.map(([, { text }]) => text)).toEqual(["Then hurry up"]);
});

test("a message that meets a reply which began elsewhere is left to the HQ", async () => {
  const enqueue = vi.fn<Enqueue>(() => new Promise(() => {}));
  await openChat({
    chatSend: () => Promise.reject(refusal("conversation_busy")),
    chatEnqueueInput: enqueue,
  });
  await say("Hello");
  expect(enqueue.mock.calls.map(([, { text }]) => text)).toEqual(["Hello"]);
});

test("a message that comes back out of sight makes its chat unread, once", async () => {
  let refuse = (_: unknown) => {};
  await openChat({ chatSend: () => new Promise((_, reject) => (refuse = reject)) });
  const unread = () => [...useChatStore.getState().unreadConversations];
  await say("Hello");
  await show(dates);
  refuse(refusal("unavailable"));
  await after(20);
  expect(unread()).toEqual(["c1"]);
  await show(plans);
  expect(unread()).toEqual([]);
  await show(dates);
  expect(unread()).toEqual([]);
  // Its tab goes on to say what is left there.
  const tab = () => screen.getByRole("tab", { name: /^Plans/ }).title;
  expect(tab()).toContain("Not sent yet");
  await show(plans);
  await choose("Discard message");
  expect(tab()).not.toContain("Not sent yet");
});

const begin = async () => {
  act(
    () =>
      void useChatStore
        .getState()
        .createConversation("a1")
        .catch(() => {}),
  );
  await after(20);
};

test.each([0, 600, 3000])(
  "two chats that are begun in a row are two, where the HQ takes %i ms",
  async (ms) => {
    let made = 2;
    const chatCreateConversation = vi.fn<BridgeApi["chatCreateConversation"]>(async () => {
      made += 1;
      const next = { ...plans, id: `c${made}`, lastSeq: 0 };
      await new Promise((resolve) => setTimeout(resolve, ms));
      chat.hq[next.id] = bootstrap({}, next);
      return next;
    });
    const chatSend = vi.fn<Send>(async ({ id: conversationId }, turn) => {
      await new Promise((resolve) => setTimeout(resolve, ms));
      return accepted(turn, 1, { conversationId });
    });
    const chat = await openChat({ chatCreateConversation, chatSend });
    for (const text of ["Plan my trip", "Is it raining?"]) {
      await begin();
      await say(text);
    }
    await after(4 * ms + 100);
    expect(chatSend.mock.calls.map(([{ id }, , text]) => [id, text])).toEqual([
      ["c3", "Plan my trip"],
      ["c4", "Is it raining?"],
    ]);
    expect(messageBox().value).toBe("");
  },
);

test("a chat that the HQ refuses to make stays with its first message, and starts with that", async () => {
  const answer = Promise.withResolvers<never>();
  const chatCreateConversation = vi.fn<BridgeApi["chatCreateConversation"]>(() => answer.promise);
  const chat = await openChat({ chatCreateConversation });
  await begin();
  await say("Plan my trip");
  answer.reject(refusal("unavailable"));
  await after(20);
  expect(unsent()?.textContent).toContain("Plan my trip");
  await show(dates);
  expect(unsent()).toBeNull();
  fireEvent.click(screen.getByTitle("Not sent yet"));
  const next = { ...plans, id: "c3", lastSeq: 0 };
  chat.hq.c3 = bootstrap({}, next);
  chatCreateConversation.mockImplementation(async () => next);
  await choose("Send again");
  expect(chat.sent()).toEqual(["Plan my trip"]);
  expect(useChatStore.getState().selectedKey).toBe("c3");
  const requests = chatCreateConversation.mock.calls.map(([, request]) => request);
  expect(new Set(requests).size).toBe(1);
});

test("while a message has a refused chat tried again, the chat counts as starting", async () => {
  await openChat({ chatCreateConversation: () => Promise.reject(lost) });
  await begin();
  screen.getByText("This chat has not started yet.");
  await say("Plan my trip");
  await after(20);
  screen.getByText("Starting a new chat…");
});

test("half a message waits for the agent's next chat, though its own went while the page was closed", async () => {
  const chat = await openChat();
  await show(dates);
  write("Half a wo");
  await show(plans);
  const { id, agentId, agentName, title } = dates;
  act(() => {
    const leftChats = [{ id, agentId, agentName, title }];
    useChatStore.setState(({ conversations }) => ({
      conversations: conversations.filter((row) => row.id !== id),
      openTabKeys: ["c1"],
      leftChats,
    }));
  });
  delete chat.hq.c2;
  await act(() => useChatStore.getState().loadConversations());
  await after(20);
  await begin();
  expect(messageBox().value).toBe("Half a wo");
});

/** The agent works in the chat "Dates". */
async function openBusyChat(origin: "user" | "routine", answers: Partial<BridgeApi> = {}) {
  const enqueue = vi.fn<Enqueue>(() => new Promise(() => {}));
  const chat = await openChat({ chatEnqueueInput: enqueue, ...answers });
  const [first, reply] = storedRun("run", 1);
  const messages = [
    { ...first, origin },
    { ...reply, status: "streaming" as const },
  ];
  chat.hq.c2 = bootstrap({ messages, throughSeq: 3 }, { ...dates, ...running });
  await show(dates);
  return { ...chat, enqueue };
}

test.each([
  ["user", "auto"],
  ["routine", "followUp"],
] as const)(
  "words for a chat in which a run of the %s works go as %s",
  async (origin, behavior) => {
    const { enqueue } = await openBusyChat(origin);
    await say("Yes, delete both");
    expect(enqueue.mock.calls.map(([, input]) => input.behavior)).toEqual([behavior]);
  },
);

test("who leaves a question of the HQ unanswered gets no message back", async () => {
  const ask = refusal("delivery_choice_required", { confidence: 0.4 });
  const chatEnqueueInput = vi.fn<Enqueue>(() => Promise.reject(ask));
  await openBusyChat("user", { chatEnqueueInput });
  await say("maybe later", "and this");
  chatEnqueueInput.mockImplementation(() => new Promise(() => {}));
  await after(MESSAGE_PATIENCE_MS * 1.2);
  expect(screen.queryByRole("button", { name: "Send again" })).toBeNull();
  expect(chatEnqueueInput.mock.calls.map(([, input]) => input.behavior)).toEqual([
    "auto",
    "followUp",
  ]);
});

test("a message that waits for paused follow-ups comes back only when its chat is archived", async () => {
  const chat = await openChat({ chatSend: () => Promise.reject(refusal("validation_failed")) });
  chat.hq.c2 = bootstrap({ queuePaused: true, throughSeq: 3 }, dates);
  await show(dates);
  await say("Hello");
  await after(MESSAGE_PATIENCE_MS * 1.2);
  expect(unsent()?.textContent).toContain("Follow Ups paused");
  expect(screen.queryByRole("button", { name: "Send again" })).toBeNull();
  const archived = { ...dates, status: "archived" as const, revision: 9 };
  chat.hq.c2 = bootstrap({ queuePaused: true, throughSeq: 3 }, archived);
  const { invalidateConversation } = useChatStore.getState();
  await act(() => invalidateConversation({ type: "changed", conversation: refOf(dates.id) }));
  await after(20);
  const [message] = Object.values(useOutbox.getState()).flat();
  expect(message?.returned).toBeDefined();
});

test("a steer that may have arrived goes out again only when the user says so", async () => {
  const chatEnqueueInput = vi.fn<Enqueue>(() => Promise.reject(lost));
  await openBusyChat("user", { chatEnqueueInput });
  await say("Order ten", "And a bag");
  chatEnqueueInput.mockImplementation(() => Promise.reject(refusal("validation_failed")));
  await after(20_000);
  const commands = chatEnqueueInput.mock.calls.map(([, { commandId }]) => commandId);
  expect([commands.length, new Set(commands).size]).toEqual([2, 1]);
  expect(unsent()?.textContent).toContain("may have arrived");
  // The chat shows it. What was written behind it has never left, and says so.
  fireEvent.click(screen.getAllByRole("button", { name: "Discard message" })[0] as HTMLElement);
  expect(unsent()?.textContent).toMatch(/^And a bagThis message was not sent/);
});

test("a chat whose link is lost is opened when the HQ wants that, also for a message", async () => {
  const chatGetInitialState = vi.fn(async () => bootstrap({}, plans));
  const chatSend = vi.fn<Send>(() => Promise.reject(lost));
  await openChat({ chatSend, chatGetInitialState });
  await say("Hello");
  chatGetInitialState.mockClear();
  const issue = { kind: "rate_limited", message: "Later", retryable: true } as const;
  const { handleConnectionIssue } = useChatStore.getState();
  act(() => handleConnectionIssue({ conversation: refOf(c1), ...issue, retryAfterMs: 2500 }));
  await after(2400);
  expect(chatGetInitialState).not.toHaveBeenCalled();
  chatSend.mockImplementation(async (_, turn) => accepted(turn, 1));
  await after(1000);
  expect(chatGetInitialState).toHaveBeenCalledOnce();
  expect(chatSend).toHaveBeenCalledTimes(2);
});

test.each(["tells", "tells though its first answer was lost", "shows when its chat is read anew"])(
  "a steer that the reply ended before comes back, as the HQ %s",
  async (how) => {
    let id = "";
    const text = "In metres, please";
    const frame = (
      type: "input_accepted" | "input_failed",
      seq: number,
      state: "queued" | "failed",
    ) => ({
      ...inputFrame(type, seq, pendingInput(id, { kind: "steer", text, state })),
      conversationId: dates.id,
    });
    const chatEnqueueInput: Enqueue = async (_, { inputId }) => {
      id = inputId;
      return how.includes("lost") ? new Promise(() => {}) : frame("input_accepted", 4, "queued");
    };
    const chat = await openBusyChat("user", { chatEnqueueInput });
    await say(text);
    await act(() => useChatStore.getState().applyFrame(frame("input_accepted", 4, "queued")));
    expect(unsent()).toBeNull();
    await show(plans);
    const [steer] = storedRun("steer", 3, text);
    chat.hq.c2 = bootstrap(
      {
        messages: [{ ...steer, id, deliveryKind: "steer", deliveryStatus: "not_delivered" }],
        throughSeq: 5,
      },
      dates,
    );
    const { applyFrame, invalidateConversation } = useChatStore.getState();
    await act(() =>
      how.startsWith("tells")
        ? applyFrame(frame("input_failed", 5, "failed"))
        : invalidateConversation({ type: "changed", conversation: refOf(dates.id) }),
    );
    expect([...useChatStore.getState().unreadConversations]).toEqual(["c2"]);
    await show(dates);
    expect(unsent()?.textContent).toContain(text);
  },
);

test.each([
  ["auto", "followUp"],
  ["steer", "steer"],
] as const)(
  "what was sent to one reply as %s joins no later one, also after a reload",
  async (choice, behavior) => {
    const chatEnqueueInput = vi.fn<Enqueue>(() => Promise.reject(refusal("revision_conflict")));
    const { hq } = await openBusyChat("user", { chatEnqueueInput });
    act(() => useChatStore.setState({ gatewayOnline: false }));
    messageBox().focus();
    write("In metres, please");
    await press("Enter", { ctrlKey: choice === "steer" });
    if (choice === "steer") await press("s");
    reload();
    const conversationId = dates.id;
    const next = [done("run", 4), accepted("letter", 5)].map((one) => ({ ...one, conversationId }));
    for (const frame of next) await act(() => useChatStore.getState().applyFrame(frame));
    const letter = { ...dates, ...running, activeTurnId: "letter", revision: 9 };
    hq.c2 = bootstrap({ messages: storedRun("letter", 4), throughSeq: 5 }, letter);
    act(() => useChatStore.setState({ gatewayOnline: true }));
    await after(20);
    const [[, input] = []] = chatEnqueueInput.mock.calls;
    expect(input?.behavior).toBe(behavior);
    expect(input?.expectedActiveTurnId).toBe(choice === "steer" ? "run" : undefined);
    const isBack = unsent()?.textContent?.includes("The response ended before") ?? false;
    expect(isBack).toBe(choice === "steer");
  },
);

test("two messages that outlive their reply stay together in the next one", async () => {
  const chat = await openBusyChat("user");
  await say("one", "two");
  const id = chat.enqueue.mock.calls[0]?.[1].inputId ?? "";
  reload();
  const [first, reply] = storedRun("next", 3, "one");
  const messages = [{ ...first, id }, reply];
  const conversation = { ...dates, ...running, activeTurnId: "next", revision: 9 };
  chat.hq.c2 = bootstrap({ messages, throughSeq: 5 }, conversation);
  const { invalidateConversation } = useChatStore.getState();
  await act(() => invalidateConversation({ type: "changed", conversation: refOf(dates.id) }));
  await after(20);
  const sent = chat.enqueue.mock.calls.map(([, { text, behavior }]) => [text, behavior]);
  expect(sent.at(-1)).toEqual(["two", "auto"]);
});
