/*
 * Runs the chat service against a scripted HQ whose sockets the tests answer by hand, and checks
 * what becomes of messages, stops and answers when pages leave, links break or the HQ is reached
 * anew. Each test starts connected, with one conversation whose turn "turn" is running. Tests
 * replace the conversation lookup to hold it up or change its result, and move the waits of the
 * service with a manual clock. A message settles its own promise, while a failed stop or answer
 * shows up as an issue on the page.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type {
  CommandIssue,
  ConversationRef,
  ConversationSummary,
} from "../../../shared/conversations.ts";
import { createConversationController } from "../conversations/conversation-controller.ts";
import { summary } from "../testing/conversation-fixtures.ts";
import { createPage, type Page } from "../testing/development-hq.ts";
import { elapse, pendingWaits, resetClock } from "../testing/manual-clock.ts";
import { type ScriptedHq, type ScriptedSocket, startScriptedHq } from "../testing/scripted-hq.ts";
import { type ChatService, createChatService } from "./chat-service.ts";

// Vitest hoists this call above the imports, so that whatever imports the timers gets the manual
// clock from the start.
vi.mock("../../lib/timers.ts", () => import("../testing/manual-clock.ts"));

/**
 * Stops and answers for "turn" match the running turn. Since lastSeq is 4, a subscription that the
 * service opens without a page starts from 4, and the next event is 5.
 */
const row = summary({ status: "running", activeTurnId: "turn", lastSeq: 4 });
const ref: ConversationRef = { id: row.id, origin: "gateway" };
/**
 * toThrow looks for a substring, so the beginning of the message is enough.
 */
const SUPERSEDED = "HQ did not confirm this.";

let hq: ScriptedHq;
let page: Page;
let chat: ChatService;
let found: ConversationSummary | null;
let find: () => Promise<ConversationSummary | null>;

/**
 * A second call within a test stands for the HQ being reached anew.
 */
const connect = () =>
  chat.connect({
    mode: "local",
    managementBaseUrl: "",
    chatBaseUrl: hq.endpoint.chatBaseUrl,
    managementToken: "",
    chatToken: "token",
    headers: {},
    capabilities: [],
  });

beforeEach(async () => {
  hq = await startScriptedHq();
  page = createPage();
  found = { ...row, origin: "gateway", offline: false };
  // Reads found at each call, so a test can change the conversation after it has subscribed.
  find = async () => found;
  // The extra arrow looks up the variable at each call. Passing find itself would pin the first
  // function, and later replacements would have no effect.
  const conversations = { ...createConversationController(), find: () => find() };
  chat = createChatService({ conversations, push: page.push, readLocation: () => undefined });
  connect();
});

afterEach(() => {
  chat.disconnect();
  hq.close();
  resetClock();
});

/**
 * Subscribes as a page that has read nothing yet. The promise is awaited only after the scripted
 * socket has answered, because it can't settle before that.
 */
async function subscribe(): Promise<ScriptedSocket> {
  const subscribed = chat.subscribe(ref, 0);
  const socket = await hq.socket();
  await socket.subscribe();
  await subscribed;
  return socket;
}

/**
 * The seq has to follow the point subscribed from: 1 after a page's 0, or 5 when the service
 * itself subscribed from lastSeq 4.
 */
const accepted = (id: string, seq = 1) => ({
  type: "accepted",
  id,
  conversationId: ref.id,
  runId: id,
  segmentTurnId: id,
  seq,
  userMessageId: ref.id,
  assistantMessageId: ref.id,
  revision: 2,
});

/**
 * The id is that of the turn, which several stops and answers can share. A refusal alone therefore
 * doesn't tell which of them is meant.
 */
const refused = (id: string) => ({
  type: "command_rejected",
  id,
  code: "invalid",
  error: "Too late.",
  retryable: false,
});

const issues = () => page.on<CommandIssue>("chat:commandError");

describe("a message", () => {
  it("is superseded when the HQ is reached anew or left: it may have come", async () => {
    const first = await subscribe();
    // The expectation is attached before anything can reject, or the rejection would count as
    // unhandled.
    const sent = expect(chat.sendMessage(ref, "new turn", "hi")).rejects.toThrow(SUPERSEDED);
    // Waits until the frame has arrived. Only then is the outcome unknown; a message still waiting
    // on this side survives a new connection, as tests below show.
    await first.next();
    connect();
    await sent;

    const second = await subscribe();
    const again = expect(chat.sendMessage(ref, "another turn", "hi")).rejects.toThrow(SUPERSEDED);
    expect(await second.next()).toMatchObject({ id: "another turn" });
    // This lookup never settles, so the next message can't have left. Leaving the HQ must end it
    // all the same, along with the one already sent.
    find = () => new Promise(() => {});
    const unanswered = expect(chat.sendMessage(ref, "next turn", "hi")).rejects.toThrow(SUPERSEDED);
    chat.leaveHq();
    await Promise.all([again, unanswered]);
  });

  it.each([
    ["the page has closed the conversation", () => chat.unsubscribe(ref)],
    ["the window is gone", () => chat.releasePage()],
  ])("goes out like an answer although %s by then", async (_, leave) => {
    const socket = await subscribe();
    const reading = Promise.withResolvers<void>();
    // Holds both commands back until the page has left; otherwise they might go out before that.
    find = () => reading.promise.then(() => found);
    const sent = chat.sendMessage(ref, "new turn", "hi");
    chat.answerQuestion(ref, "turn", "q", "yes", "token");
    leave();
    reading.resolve();
    const frames = [await socket.next(), await socket.next()];
    // Both wait for the same lookup and may leave in either order, so the types are sorted before
    // they are compared.
    expect(frames.map(({ type }) => type).toSorted()).toEqual(["answer", "message"]);
    socket.send(accepted("new turn"));
    await expect(sent).resolves.toMatchObject({ type: "accepted" });
    // With the message accepted and no page left, the socket closes once 20 seconds have passed.
    await elapse(20_000);
    await socket.closed;
  });

  // The message is taken back while its lookup is pending, after its frame has left, or after the
  // same id was sent twice, as by a page that was reloaded in between.
  it.each([{ hasLeft: false }, { hasLeft: true }, { hasLeft: false, isSentByReloadedPage: true }])(
    "never goes out once it was taken back (%j)",
    async ({ hasLeft, isSentByReloadedPage }) => {
      const first = await subscribe();
      const reading = Promise.withResolvers<void>();
      if (!hasLeft) find = () => reading.promise.then(() => found);
      // Its rejection is swallowed here, since only the second promise is checked and an unhandled
      // rejection would fail the run.
      if (isSentByReloadedPage) chat.sendMessage(ref, "order ten", "Order ten").catch(() => {});
      const sent = chat.sendMessage(ref, "order ten", "Order ten");
      if (hasLeft) await first.next();
      chat.withdraw("order ten");
      await expect(sent).rejects.toThrow("taken back");
      reading.resolve();
      connect();
      const second = await subscribe();
      void chat.sendMessage(ref, "order three", "Order three").catch(() => {});
      // Frames arrive in order, so "order three" coming first on the new connection proves that
      // "order ten" wasn't sent again.
      expect(await second.next()).toMatchObject({ id: "order three" });
    },
  );

  it("isn't waited for without end once nobody looks at its conversation", async () => {
    const socket = await subscribe();
    const sent = chat.sendMessage(ref, "new turn", "hi");
    await socket.next();
    chat.unsubscribe(ref);
    // The frame has left but no acknowledgement comes. After 20 seconds without a page the wait
    // ends as superseded, because the HQ may have taken the message.
    await elapse(20_000);
    await expect(sent).rejects.toThrow(SUPERSEDED);
    await socket.closed;
  });

  it("keeps its chat open as long as it goes out over a slow line", async () => {
    const socket = await subscribe();
    socket.fallSilent();
    // Ten characters times 3,000,000 make 30 million, too much to pass at once to a peer that has
    // stopped reading. Part of the message is thus still on its way when the page leaves.
    const sent = chat.sendMessage(ref, "new turn", "a picture ".repeat(3_000_000));
    await new Promise(setImmediate);
    chat.unsubscribe(ref);
    await elapse(20_000);
    // Now 40 seconds have passed, twice what ends the wait in the test above. Bytes still going
    // out must keep the socket open.
    await elapse(20_000);
    socket.speakAgain();
    expect(await socket.next()).toMatchObject({ type: "message", id: "new turn" });
    socket.send(accepted("new turn"));
    await expect(sent).resolves.toMatchObject({ type: "accepted" });
  });

  it("waits for a subscription under way and for the one that overtakes it", async () => {
    const first = chat.subscribe(ref, 0);
    // Makes sure that the first subscription has opened its socket before the message is sent and
    // the second one overtakes it.
    await hq.socket();
    const sent = chat.sendMessage(ref, "new turn", "hi");
    const socket = await subscribe();
    await first;
    expect(await socket.next()).toMatchObject({ type: "message", id: "new turn" });
    socket.send(accepted("new turn"));
    await expect(sent).resolves.toMatchObject({ type: "accepted" });
  });

  it("takes no harm from the failure of a subscription that was overtaken", async () => {
    const late = Promise.withResolvers<null>();
    find = () => late.promise;
    const first = chat.subscribe(ref, 0);
    const sent = chat.sendMessage(ref, "new turn", "hi");
    // Lets the first subscription begin the late lookup before find is replaced; otherwise it
    // would get the good answer.
    await new Promise(setImmediate);
    find = async () => found;
    const second = subscribe();
    // Null means not found, which would normally reject. An overtaken subscription resolves
    // instead, and the message waiting on it moves over to the second.
    late.resolve(null);
    await first;
    const socket = await second;
    expect(await socket.next()).toMatchObject({ type: "message", id: "new turn" });
    socket.send(accepted("new turn"));
    await expect(sent).resolves.toMatchObject({ type: "accepted" });
  });

  it("waits until the page has followed to a new connection", async () => {
    await subscribe();
    connect();
    // Sent between two connections, neither of which the page has followed yet. It has to wait for
    // the socket on which the page finally subscribes.
    const sent = chat.sendMessage(ref, "new turn", "hi");
    connect();
    const socket = await subscribe();
    expect(await socket.next()).toMatchObject({ type: "message", id: "new turn" });
    socket.send(accepted("new turn"));
    await expect(sent).resolves.toMatchObject({ type: "accepted" });
  });

  it.each(["just before", "afterwards"])(
    "goes out like an answer although the page left %s the HQ was reached anew",
    async (moment) => {
      await subscribe();
      const reading = Promise.withResolvers<void>();
      find = () => reading.promise.then(() => found);
      const sent = chat.sendMessage(ref, "new turn", "hi");
      chat.answerQuestion(ref, "turn", "q", "yes", "token");
      // In one case the page's hold is gone before the new connection begins; in the other the new
      // connection first expects the page back and then learns that it has left.
      if (moment === "just before") chat.unsubscribe(ref);
      connect();
      if (moment === "afterwards") chat.unsubscribe(ref);
      reading.resolve();
      const socket = await hq.socket();
      // No page is left to subscribe, so the service does it from lastSeq 4 and not from the
      // page's 0. The acceptance below is therefore numbered 5.
      expect(await socket.subscribe()).toMatchObject({ sinceSeq: row.lastSeq });
      const frames = [await socket.next(), await socket.next()];
      expect(frames.map(({ type }) => type).toSorted()).toEqual(["answer", "message"]);
      socket.send(accepted("new turn", row.lastSeq + 1));
      await expect(sent).resolves.toMatchObject({ type: "accepted" });
      await elapse(20_000);
      await socket.closed;
    },
  );

  it("goes out although no page has its conversation open", async () => {
    const sent = chat.sendMessage(ref, "new turn", "hi");
    // Nothing has subscribed here, so this socket exists only because the message needs one.
    const socket = await hq.socket();
    expect(await socket.subscribe()).toMatchObject({ sinceSeq: row.lastSeq });
    expect(await socket.next()).toMatchObject({ type: "message", id: "new turn" });
    socket.send(accepted("new turn", row.lastSeq + 1));
    await expect(sent).resolves.toMatchObject({ type: "accepted" });
  });

  it("goes out although the HQ is reached anew twice after the page has left", async () => {
    await subscribe();
    const sent = chat.sendMessage(ref, "new turn", "hi");
    chat.unsubscribe(ref);
    connect();
    // Waits for the socket of the first new connection, so that the second one interrupts a
    // subscription already under way.
    await hq.socket();
    connect();
    const socket = await hq.socket();
    await socket.subscribe();
    expect(await socket.next()).toMatchObject({ type: "message", id: "new turn" });
    socket.send(accepted("new turn", row.lastSeq + 1));
    await expect(sent).resolves.toMatchObject({ type: "accepted" });
  });

  it("fails with the subscription that it waited for", async () => {
    // Both expectations are in place before the socket closes, because one close rejects the
    // subscription and the message together.
    const failures = Promise.all([
      expect(chat.subscribe(ref, 0)).rejects.toThrow("authorization failed"),
      expect(chat.sendMessage(ref, "new turn", "hi")).rejects.toThrow("authorization failed"),
    ]);
    (await hq.socket()).close(4401);
    await failures;
  });

  // The cases are functions because the table is built before beforeEach has filled found.
  it.each<[string, () => ConversationSummary | null]>([
    ["not found", () => null],
    ["This conversation is read-only.", () => found && { ...found, status: "archived" }],
    ["HQ offline", () => found && { ...found, offline: true }],
  ])("is refused: %s", async (message, conversation) => {
    await subscribe();
    // Changed only after subscribing: the refusal has to come from the lookup made for the
    // message, not from the one made for the subscription.
    found = conversation();
    await expect(chat.sendMessage(ref, "new turn", "hi")).rejects.toThrow(message);
  });
});

describe("a conversation's socket", () => {
  it("stays while the page holds it", async () => {
    const socket = await subscribe();
    chat.cancelStep(ref, "turn");
    expect(await socket.next()).toEqual({ type: "cancel_step", id: "turn" });
    chat.releasePage();
    // The clock isn't moved here: with nothing left to send or await, the socket closes at once
    // when the page goes.
    await socket.closed;
  });

  it("isn't taken for subscribed when it fails right behind that", async () => {
    const subscribed = chat.subscribe(ref, 0);
    const socket = await hq.socket();
    // The handshake is done by hand, as the last step has to carry an extra frame that the helper
    // doesn't send.
    await socket.next();
    socket.send({ type: "hello_ack", contractVersion: 1 });
    const { id } = await socket.next();
    const answer = { type: "conversation_subscribed", id, conversationId: ref.id, throughSeq: 0 };
    // Sends the confirmation with an unknown frame right behind it, so the socket fails before the
    // subscriber has gone on. The subscription must reject, and the page hears of it once.
    socket.send(answer, { type: "unheard of" });
    await expect(subscribed).rejects.toThrow();
    expect(page.on("chat:connectionError")).toHaveLength(1);
  });
});

describe("a stop", () => {
  it("needs a live subscription, and the page learns why there is none", async () => {
    const reasons: string[] = [];
    const stop = async () => {
      chat.cancel(ref, "turn", "token");
      // One reason is noted per stop, so a list of issues longer than that means the current stop
      // has been answered.
      await page.until(() => issues().length > reasons.length);
      const { code, error, retryable, details } = issues().at(-1)?.apiError ?? {};
      expect(details).toEqual({ reason: "not_subscribed" });
      reasons.push(`${code}, ${retryable}: ${error}`);
    };
    const socket = await subscribe();
    connect();
    // Five seconds later the page still hasn't subscribed over the new connection. A stop is then
    // refused, whereas one given right after connecting waits for the page, as the next test
    // shows.
    await elapse(5000);
    await stop();
    const again = await subscribe();
    // This close is final, so the stop reports the socket's own failure as not retryable instead
    // of telling of a reconnect.
    again.close(4401);
    await page.until(() => page.on("chat:connectionError").length > 0);
    await stop();
    expect(reasons).toEqual([
      "gateway_offline, true: Not connected to this conversation. Reconnecting…",
      "unauthorized, false: HQ authorization failed. Reconnect this HQ to continue.",
    ]);
    await socket.closed;
  });

  it.each(["just before", "meanwhile"])(
    "goes out over the new connection when the HQ is reached anew %s",
    async (moment) => {
      await subscribe();
      const reading = Promise.withResolvers<void>();
      find = () => reading.promise.then(() => found);
      if (moment === "just before") connect();
      chat.cancel(ref, "turn", "token");
      if (moment === "meanwhile") connect();
      reading.resolve();
      // Gives the stop time to go on after its lookup, before the page subscribes on the new
      // connection.
      await new Promise(setImmediate);
      const socket = await subscribe();
      expect(await socket.next()).toEqual({ type: "cancel", id: "turn" });
      expect(issues()).toEqual([]);
    },
  );

  it("goes out like an answer over the next link although the page has left by then", async () => {
    (await subscribe()).close();
    // The only pending wait is the second before the link is tried again, so both commands below
    // are given while there is no link.
    await vi.waitFor(() => expect(pendingWaits()).toEqual([1000]));
    chat.cancel(ref, "turn", "token");
    chat.answerQuestion(ref, "turn", "q", "yes", "token");
    chat.unsubscribe(ref);
    // The first second brings the new link. The 80 seconds after it show that commands which
    // haven't left yet don't run out, even with the page gone.
    await elapse(1000, 20_000, 20_000, 20_000, 20_000);
    const socket = await hq.socket();
    await socket.subscribe();
    const frames = [await socket.next(), await socket.next()];
    expect(frames.map(({ type }) => type)).toEqual(["cancel", "answer"]);

    // Nobody can tell what the link has taken before it was lost.
    socket.close();
    await elapse(20_000, 20_000, 1000);
    const next = await hq.socket();
    await next.subscribe();
    // Sending a stop twice does no harm, so it goes out again over the next link. What becomes of
    // an answer in that case is shown by the next test.
    expect(await next.next()).toEqual({ type: "cancel", id: "turn" });
    await elapse(20_000, 20_000, 2000);
    await elapse(20_000, 20_000);
    await elapse(20_000);
    await next.closed;
  });

  it("isn't lost in silence as an answer whose link had died before the page left", async () => {
    const socket = await subscribe();
    chat.answerQuestion(ref, "turn", "q", "yes", "token");
    // The answer has left before the link dies, so it can't be known whether it arrived. It is
    // reported as lost, even though the page closed the conversation.
    await socket.next();
    chat.unsubscribe(ref);
    socket.close();
    await elapse(20_000, 1000);
    await (await hq.socket()).subscribe();
    await elapse(20_000, 2000);
    expect(issues()[0]?.apiError.error).toBe("The connection was lost before your answer arrived.");
  });

  it("goes out as an answer that the new connection cut off and whose page has left since", async () => {
    await subscribe();
    const reading = Promise.withResolvers<void>();
    find = () => reading.promise.then(() => found);
    chat.answerQuestion(ref, "turn", "q", "yes", "token");
    await new Promise(setImmediate);
    connect();
    // The lookup ends only after its connection has been replaced, and the page leaves after that.
    // The answer must then get a subscription without the page's help.
    reading.resolve();
    await new Promise(setImmediate);
    chat.unsubscribe(ref);
    const socket = await hq.socket();
    await socket.subscribe();
    expect(await socket.next()).toMatchObject({ type: "answer", answer: "yes" });
  });

  it("goes out also while the HQ's other answers fail or take long", async () => {
    const socket = await subscribe();
    // From here on no lookup settles, so the stop goes out only if it doesn't depend on one.
    find = () => new Promise(() => {});
    chat.cancel(ref, "turn", "token");
    expect(await socket.next()).toEqual({ type: "cancel", id: "turn" });
  });

  it("waits until the HQ has taken the message whose reply it is for", async () => {
    const socket = await subscribe();
    const sent = chat.sendMessage(ref, "new turn", "hi");
    await socket.next();
    // The turn to stop doesn't exist at the HQ until the message is accepted, so a stop sent now
    // would come too early.
    chat.cancel(ref, "new turn", "token");
    const allSent = chat.drainBackgroundTasks().then(() => "all sent");
    await new Promise(setImmediate);
    find = async () => found && { ...found, activeTurnId: "new turn" };
    // Race takes the first settled entry in order: had the stop already been dealt with, "all
    // sent" would win over the plain value.
    expect(await Promise.race([allSent, "waiting"])).toBe("waiting");
    socket.send(accepted("new turn"));
    await sent;
    await allSent;
    // The stop has been handed to the socket by now, so leaving the HQ no longer holds it back.
    chat.leaveHq();
    expect(await socket.next()).toEqual({ type: "cancel", id: "new turn" });
    expect(issues()).toEqual([]);
  });

  it("isn't lost when the HQ refused a new subscription", async () => {
    const first = chat.subscribe(ref, 5);
    await (await hq.socket()).subscribe();
    await first;
    // Going back from 5 to 0 takes a new socket. A repeated subscription from the same 0, as in
    // the last test, is settled on the existing one.
    const again = expect(chat.subscribe(ref, 0)).rejects.toThrow("Too late.");
    const socket = await hq.socket();
    await socket.next();
    socket.send({ type: "hello_ack", contractVersion: 1 });
    const { id } = await socket.next();
    // Carries the id of the subscription request, so that the refusal applies to the subscription
    // and not to a turn.
    socket.send({ ...refused(String(id)), conversationId: ref.id });
    await again;
    chat.cancel(ref, "turn", "token");
    await page.until(() => issues().length > 0);
    expect(issues()[0]?.apiError.details).toEqual({ reason: "not_subscribed" });
  });

  it("fails like an answer in words for the user when the HQ is too old", async () => {
    const failed = expect(chat.subscribe(ref, 0)).rejects.toThrow();
    // Given while the subscription is still under way, so it fails along with it and must carry
    // the readable sentence rather than the close reason.
    chat.answerQuestion(ref, "turn", "q", "yes", "token");
    (await hq.socket()).close(1002, "unsupported_contract");
    await failed;
    await page.until(() => issues().length > 0);
    expect(issues()[0]?.apiError.error).toBe(
      "This HQ does not support this version of orvanta. Update the HQ, then try again.",
    );
  });

  it("of a turn that doesn't run is refused here", async () => {
    await subscribe();
    // The running turn is "turn", so "earlier" doesn't match. The issue names the turn as
    // commandId and keeps the question and token, by which the page can find its answer again.
    chat.answerQuestion(ref, "earlier", "q", "yes", "token");
    await page.until(() => issues().length > 0);
    expect(issues()).toEqual([
      {
        conversation: ref,
        commandId: "earlier",
        kind: "answer",
        localDispatchToken: "token",
        questionId: "q",
        ambiguousCorrelation: false,
        apiError: {
          code: "validation_failed",
          error: "Chat command could not be applied.",
          retryable: false,
        },
      },
    ]);
  });

  it("is told apart by the run, or by its question, when the HQ refuses it", async () => {
    const socket = await subscribe();
    chat.cancel(ref, "turn", "one");
    chat.cancel(ref, "turn", "two");
    await socket.next();
    await socket.next();
    // One refusal for two stops with the same id: it can't be told which was meant, so both tokens
    // are reported and marked as ambiguous.
    socket.send(refused("turn"));
    await page.until(() => issues().length === 2);
    expect(issues()).toMatchObject([
      { localDispatchToken: "one", ambiguousCorrelation: true, apiError: { error: "Too late." } },
      { localDispatchToken: "two", ambiguousCorrelation: true },
    ]);

    for (const question of ["q1", "q2"]) {
      chat.answerQuestion(ref, "turn", question, "yes", question);
      await socket.next();
    }
    for (const questionId of ["q1", "q2"]) {
      // Both answers share the id "turn" as well, but the question in the details picks out one of
      // them, so neither is ambiguous.
      socket.send({ ...refused("turn"), details: { questionId } });
    }
    await page.until(() => issues().length === 4);
    // Skips the two issues of the stops above.
    expect(issues().slice(2)).toMatchObject([
      { questionId: "q1", ambiguousCorrelation: false },
      { questionId: "q2", ambiguousCorrelation: false },
    ]);
  });

  it("can be refused while the page is about to subscribe anew", async () => {
    const socket = await subscribe();
    chat.cancel(ref, "turn", "token");
    await socket.next();
    const reading = Promise.withResolvers<void>();
    // The new subscription hangs in its lookup while the refusal arrives on the old socket. The
    // page must hear of it without waiting for the lookup.
    find = () => reading.promise.then(() => found);
    const again = chat.subscribe(ref, 0);
    socket.send(refused("turn"));
    await page.until(() => issues().length === 1);
    reading.resolve();
    await again;
  });

  it("keeps its refusal over a new subscription, but not over a closed conversation", async () => {
    const socket = await subscribe();
    chat.cancel(ref, "turn", "kept");
    await socket.next();
    // Resolves without a new handshake, so the refusal below still comes over the first socket and
    // finds the stop "kept".
    await chat.subscribe(ref, 0);
    socket.send(refused("turn"));
    await page.until(() => issues().length === 1);

    chat.cancel(ref, "turn", "dropped");
    await socket.next();
    chat.unsubscribe(ref);
    // Lets the waits for the closed conversation run out, so that the stop "dropped" is forgotten
    // before it is opened again.
    await elapse(20_000, 20_000);
    await elapse(20_000);
    const reopened = await subscribe();
    chat.cancel(ref, "turn", "new");
    await reopened.next();
    reopened.send(refused("turn"));
    await page.until(() => issues().length === 2);
    // All three stops share the id "turn". Had "dropped" been remembered, the last refusal would
    // have reported it together with "new".
    expect(issues().map(({ localDispatchToken }) => localDispatchToken)).toEqual(["kept", "new"]);
  });
});
