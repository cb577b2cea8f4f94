import { describe, expect, it } from "vitest";
import type { MobileSequencedFrame } from "../../../shared/chat-frames.ts";
import type { SendIntent } from "../chat-store/state.ts";
import {
  accepted,
  bootstrap,
  delivered,
  done,
  event,
  failed,
  inputFrame,
  pendingInput,
  storedRun,
  word,
} from "../testing/fixtures.ts";
import { reconcileAccepted } from "./accepted.ts";
import { projectionFromBootstrap } from "./bootstrap.ts";
import { applyFrames } from "./frames.ts";
import { prependMessagePage } from "./history.ts";
import type { ConversationProjection } from "./model.ts";
import { keepOptimisticMessages, withOptimisticMessage } from "./optimistic.ts";
import { queuedFollowUps } from "./order.ts";
import { isReply, newestReply } from "./replies.ts";
import { reuseUnchanged } from "./reuse.ts";
import { applySubagentProgress } from "./subagent-progress.ts";

const empty = projectionFromBootstrap(bootstrap());
const intent: SendIntent = {
  turnId: "r1",
  text: "Hello",
  submittedAt: "2026-01-05T11:00:00.000Z",
};

const play = (projection: ConversationProjection, ...frames: MobileSequencedFrame[]) =>
  applyFrames(projection, frames).state;

/** What the transcript shows, from top to bottom. */
const shown = ({ timeline, messages }: ConversationProjection) =>
  timeline.map((entry) => {
    if (entry.kind === "input") return `input ${entry.inputId}`;
    const { messageId } = entry;
    const content = messages.get(messageId)?.content;
    return content?.type === "user" ? `"${content.text}"` : messageId;
  });

const eventsOf = ({ messages }: ConversationProjection, reply: string) => {
  const content = messages.get(reply)?.content;
  return content?.type === "assistant" ? content.events : [];
};
const textOf = (projection: ConversationProjection, reply: string) =>
  eventsOf(projection, reply).map(({ text, error }) => text ?? error);
/** The follow-ups that wait. */
const queueOf = ({ inputs }: ConversationProjection) =>
  queuedFollowUps(inputs.values()).map(({ inputId }) => inputId);

describe("the order of frames", () => {
  const atThree = play(empty, accepted("r1", 1), event("r1", 2), event("r1", 3));

  it.each([
    ["a repeated frame", event("r1", 3), null],
    ["an old frame", accepted("r1", 1), null],
    ["a frame after a gap", event("r1", 5), 3],
  ])("leaves the very same projection after %s", (_, frame, gapAfter) => {
    const applied = applyFrames(atThree, [frame]);
    expect(applied.state).toBe(atThree);
    expect(applied.gapAfter).toBe(gapAfter);
  });

  it("applies what comes before a gap and nothing after it", () => {
    const { state, gapAfter } = applyFrames(atThree, [
      event("r1", 3),
      event("r1", 4),
      event("r1", 6),
      event("r1", 7),
    ]);
    expect(gapAfter).toBe(4);
    expect(state.lastAppliedSeq).toBe(4);
    expect(textOf(state, "r1-reply")).toEqual(["2", "3", "4"]);
  });
});

describe("a message of this window", () => {
  const sent = withOptimisticMessage(
    projectionFromBootstrap(bootstrap({ messages: storedRun("r0", 1, "Earlier") })),
    intent,
  );

  it("shows at once, is confirmed in its place and gets one reply", () => {
    expect(shown(sent)).toEqual(['"Earlier"', "r0-reply", '"Hello"']);

    const { state, needsBootstrap } = reconcileAccepted(sent, accepted("r1", 1), intent);
    expect(needsBootstrap).toBe(false);
    expect(shown(state)).toEqual(['"Earlier"', "r0-reply", '"Hello"', "r1-reply"]);
    expect([...state.messages.keys()]).toEqual(["r0-user", "r0-reply", "r1-reply", "r1-user"]);
    expect(state.conversation).toMatchObject({ status: "running", activeTurnId: "r1" });

    const ended = play(state, event("r1", 2, word("Hi")), done("r1", 3));
    expect(textOf(ended, "r1-reply")).toEqual(["Hi"]);
    expect(ended.messages.get("r1-reply")?.status).toBe("completed");
    expect(ended.conversation).toMatchObject({ status: "idle", activeTurnId: null });

    const readAgain = projectionFromBootstrap(
      bootstrap({
        messages: [...storedRun("r1", 3, "Hello"), ...storedRun("r0", 1, "Earlier")],
        throughSeq: 3,
      }),
    );
    expect(shown(readAgain)).toEqual(shown(ended));
  });

  it("survives a re-read as long as it is on its way", () => {
    const read = projectionFromBootstrap(bootstrap({ messages: storedRun("r0", 1) }));
    expect(shown(keepOptimisticMessages(sent, read, () => true)).at(-1)).toBe('"Hello"');
    expect(keepOptimisticMessages(sent, read, () => false)).toBe(read);
  });

  it("keeps its place when another device's run begins first", () => {
    const { state, needsBootstrap } = reconcileAccepted(sent, accepted("other", 1));
    expect(needsBootstrap).toBe(true);
    expect(shown(state)).toEqual(['"Earlier"', "r0-reply", '"Hello"', "other-reply"]);
  });
});

describe("the end of a run", () => {
  const running = play(empty, accepted("r1", 1), event("r1", 2));

  it.each([
    [done("r1", 3, "cancelled"), "cancelled", "idle", null],
    [done("r1", 3, "interrupted"), "interrupted", "interrupted", null],
    [failed("r1", 3, "No credit"), "failed", "idle", null],
    [done("r0", 3), "streaming", "running", "r1"],
  ])("%#: tells the reply and the conversation", (frame, reply, status, activeTurnId) => {
    const ended = play(running, frame);
    expect(ended.messages.get("r1-reply")?.status).toBe(reply);
    expect(ended.conversation).toMatchObject({ status, activeTurnId });
  });

  it("adds a failure to the reply, also to one that the HQ had stored already", () => {
    const [user, reply] = storedRun("r1", 1);
    const resumed = projectionFromBootstrap(
      bootstrap({ messages: [user, { ...reply, status: "accepted" }], throughSeq: 5 }),
    );
    const ended = play(resumed, event("r1", 6, word("more")), failed("r1", 7, "No credit"));
    expect(textOf(ended, "r1-reply")).toEqual(["reply to r1", "more", "No credit"]);
    expect(ended.messages.get("r1-reply")?.status).toBe("failed");
  });
});

describe("steers and follow-ups", () => {
  it("queues follow-ups in their order, out of sight until they are delivered", () => {
    const running = play(empty, accepted("r1", 1));
    const second = pendingInput("second", { enqueueOrder: 2 });
    const first = pendingInput("first", { enqueueOrder: 1 });
    const queued = play(
      running,
      inputFrame("input_accepted", 2, second),
      inputFrame("input_accepted", 3, first),
    );
    expect(queueOf(queued)).toEqual(["first", "second"]);
    expect(shown(queued)).toEqual(["r1-reply"]);

    const next = play(queued, done("r1", 4), delivered(5, first, "r2"));
    expect(queueOf(next)).toEqual(["second"]);
    expect(shown(next)).toEqual(["r1-reply", "input first", "first-reply"]);

    const removed = play(next, inputFrame("input_removed", 6, { ...second, state: "removed" }));
    expect(queueOf(removed)).toEqual([]);
    expect(shown(removed)).toEqual(shown(next));
  });

  it("shows a steer from the start and puts the rest of the reply under it", () => {
    const steer = pendingInput("steer", { kind: "steer" });
    const steered = play(empty, accepted("r1", 1), inputFrame("input_accepted", 2, steer));
    expect(shown(steered)).toEqual(["r1-reply", "input steer"]);

    const taken = play(steered, delivered(3, steer, "r1"));
    expect(shown(taken)).toEqual(["r1-reply", "input steer", "steer-reply"]);
    const statuses = ({ messages }: typeof taken) =>
      [...messages.values()].filter(isReply).map(({ status }) => status);
    expect(statuses(taken)).toEqual(["completed", "streaming"]);
    const ended = play(taken, { ...done("r1", 4), segmentTurnId: "r1-steer" });
    expect(statuses(ended)).toEqual(["completed", "completed"]);
    const withdrawn = play(steered, inputFrame("input_removed", 3, { ...steer, state: "removed" }));
    expect(shown(withdrawn)).toEqual(["r1-reply"]);
  });

  it.each([
    ["each", "b-reply", ["r1-reply", "input a", "a-reply", "input b", "b-reply"]],
    ["both", "a-reply", ["r1-reply", "input a", "input b", "a-reply"]],
  ])("puts the reply to %s of two steers right under it", (_, assistantMessageId, order) => {
    const a = pendingInput("a", { kind: "steer" });
    const b = pendingInput("b", { kind: "steer", enqueueOrder: 2 });
    const first = play(
      empty,
      accepted("r1", 1),
      inputFrame("input_accepted", 2, a),
      inputFrame("input_accepted", 3, b),
      delivered(4, a, "r1"),
    );
    expect(shown(first)).toEqual(["r1-reply", "input a", "a-reply", "input b"]);
    expect(shown(play(first, { ...delivered(5, b, "r1"), assistantMessageId }))).toEqual(order);
  });

  it("lets a delivered input stand in the place of its message when all is read again", () => {
    const [user, reply] = storedRun("r1", 3);
    const input = pendingInput("f1", {
      state: "delivered",
      userMessageId: "r1-user",
      assistantMessageId: "r1-reply",
    });
    const waiting = pendingInput("s1", { kind: "steer", enqueueOrder: 2 });
    const projection = projectionFromBootstrap(
      bootstrap({
        messages: [reply, user, ...storedRun("r0", 1, "Earlier")],
        pendingInputs: [waiting, input],
      }),
    );
    expect(shown(projection)).toEqual([
      '"Earlier"',
      "r0-reply",
      "input f1",
      "r1-reply",
      "input s1",
    ]);
  });
});

describe("older messages", () => {
  it("go above what is there, and place a message that had no place yet", () => {
    const sent = reconcileAccepted(
      withOptimisticMessage(empty, intent),
      accepted("r1", 1),
      intent,
    ).state;
    const other = withOptimisticMessage(sent, { ...intent, turnId: "r9", text: "On its way" });
    const page = [...storedRun("r1", 3, "Hello"), ...storedRun("r0", 1, "Earlier")];

    const merged = prependMessagePage(other, { items: page, nextCursor: "older" });
    expect(shown(merged)).toEqual(['"Earlier"', "r0-reply", '"Hello"', "r1-reply", '"On its way"']);
    expect(merged.messages.get("r1-user")?.ordinal).toBe(3);
    expect(merged.nextCursor).toBe("older");
    expect(merged.lastAppliedSeq).toBe(1);
  });

  it("bring what steered them, though the HQ has named it before", () => {
    const steer = pendingInput("s1", {
      kind: "steer",
      state: "delivered",
      createdAt: "2025-12-24T10:00:00.000Z",
      userMessageId: "r1-user",
    });
    const page = { messages: storedRun("r2", 3), pendingInputs: [steer], nextCursor: "older" };
    const read = projectionFromBootstrap(bootstrap(page));
    expect(shown(read)).toEqual(['"r2"', "r2-reply"]);
    const older = prependMessagePage(read, { items: storedRun("r1", 1), nextCursor: null });
    expect(shown(older)).toEqual(["input s1", "r1-reply", '"r2"', "r2-reply"]);
  });

  it("keep every message of a run that holds several", () => {
    const [first, reply] = storedRun("r1", 1, "One");
    const second = {
      ...first,
      id: "second",
      ordinal: 3,
      content: { type: "user", text: "Two" },
    } as const;
    const page = { items: [first, reply, second], nextCursor: null };
    expect(shown(prependMessagePage(empty, page))).toEqual(['"One"', "r1-reply", '"Two"']);
  });

  it("keep a notice apart from the reply whose turn it shares", () => {
    const [user, reply] = storedRun("r1", 1, "Hello");
    const notice = {
      ...reply,
      id: "notice",
      ordinal: 3,
      content: { type: "notice", kind: "goal", text: "No goal" },
    } as const;
    const projection = projectionFromBootstrap(bootstrap({ messages: [user, reply, notice] }));
    const said = play(projection, event("r1", 1, word("more")));
    expect(newestReply(said)?.id).toBe("r1-reply");
    expect(newestReply(said)?.content.events).toHaveLength(2);
    expect(said.messages.get("notice")).toEqual(notice);
  });
});

describe("a sub-agent's progress", () => {
  const started = { type: "subagent_started", subagentId: "s1" };
  const progress = (toolCallCount: number) => ({
    type: "subagent_progress" as const,
    id: "x",
    conversationId: "c1",
    runId: "r1",
    event: {
      type: "subagent_progress" as const,
      subagentId: "s1",
      status: "running" as const,
      toolCallCount,
      elapsedMs: 1,
    },
  });

  it("shows the latest report until the sub-agent has finished", () => {
    const running = play(empty, accepted("r1", 1), event("r1", 2, started));
    const reported = applySubagentProgress(
      applySubagentProgress(running, progress(1)),
      progress(2),
    );
    expect(eventsOf(reported, "r1-reply")).toEqual([started, progress(2).event]);
    expect(reported.lastAppliedSeq).toBe(2);

    const finished = play(running, event("r1", 3, { type: "subagent_finished", subagentId: "s1" }));
    expect(applySubagentProgress(finished, progress(3))).toBe(finished);
  });
});

it("keeps the identity of what a re-read finds unchanged", () => {
  const read = () => bootstrap({ messages: [...storedRun("r1", 1), ...storedRun("r2", 3)] });
  const previous = projectionFromBootstrap(read());
  const changed = read();
  const next = reuseUnchanged(
    previous,
    projectionFromBootstrap({
      ...changed,
      messages: changed.messages.map((message) =>
        message.id === "r2-reply" ? { ...message, status: "failed" } : message,
      ),
    }),
  );
  expect(next.timeline).toBe(previous.timeline);
  expect(next.messages.get("r1-reply")).toBe(previous.messages.get("r1-reply"));
  expect(next.messages.get("r2-reply")?.status).toBe("failed");
});

it("draws a reply that the HQ has stored since no second time", () => {
  const told = play(empty, accepted("r1", 1), event("r1", 2, word("reply to r1")), done("r1", 3));
  const read = projectionFromBootstrap(bootstrap({ messages: storedRun("r1", 1), throughSeq: 3 }));
  expect(eventsOf(reuseUnchanged(told, read), "r1-reply")).toBe(eventsOf(told, "r1-reply"));
});
