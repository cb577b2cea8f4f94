/*
 * Checks how a projection becomes the rows of the transcript, and what stays the same about a row
 * from one projection to the next. Projections are built from stored messages and then moved on
 * with frames, an optimistic message or an accepted run.
 */
import { expect, test } from "vitest";
import type { ConversationMessage } from "../../shared/conversations.ts";
import { reconcileAccepted } from "../chat-state/projection/accepted.ts";
import { projectionFromBootstrap } from "../chat-state/projection/bootstrap.ts";
import { applyFrames } from "../chat-state/projection/frames.ts";
import { withOptimisticMessage } from "../chat-state/projection/optimistic.ts";
import {
  accepted,
  bootstrap,
  delivered,
  event,
  pendingInput,
  storedRun,
  word,
} from "../chat-state/testing/fixtures.ts";
import { createRowReader, timelineRows } from "./timeline-rows.ts";

const project = (...messages: ConversationMessage[]) =>
  projectionFromBootstrap(bootstrap({ messages }));

/** A background agent that an earlier reply started and the running one hears of. */
const started = { type: "subagent_started", subagentId: "s1" };
/**
 * Has the same subagentId as the start above, which is what ties the two events together across
 * replies.
 */
const finished = { type: "subagent_finished", subagentId: "s1", status: "done" };

// The running reply r2 reports the end of a sub-agent that r1 started, and that event must land in
// r1's row. The next word then changes the row of r2 alone.
test("finished rows stay the same objects while a reply streams", () => {
  const [question, reply] = storedRun("r1", 1);
  const content = { type: "assistant", events: [started] } as const;
  // One reader has to serve both reads, since it compares the new rows with those of its previous
  // call.
  const readRows = createRowReader();
  const first = applyFrames(project(question, { ...reply, content }), [
    accepted("r2", 1),
    event("r2", 2, finished),
    event("r2", 3, word("one")),
  ]).state;
  const second = applyFrames(first, [event("r2", 4, word(" two"))]).state;
  const before = readRows(first);
  const after = readRows(second);
  // The rows are the question, the old reply and the streaming reply; " two" is added to the last.
  expect(after.map((row, index) => row === before[index])).toEqual([true, true, false]);
  expect(after[1]).toMatchObject({ events: [started, finished] });
  expect(after[2]).toMatchObject({ events: [word("one"), word(" two")] });
});

// The same message is seen before it is accepted, after that, and once a steer has been delivered
// to its run. Its key must not change in between, or React would mount the row anew.
test("a message stays the same row when the HQ has named it, and when its run is steered", () => {
  const intent = { turnId: "r1", text: "Hello", submittedAt: "2026-01-05T12:00:00.000Z" };
  const sent = withOptimisticMessage(project(), intent);
  const running = reconcileAccepted(sent, accepted("r1", 1), intent).state;
  const steer = pendingInput("steer", { kind: "steer" });
  const steered = applyFrames(running, [delivered(2, steer, "r1")]).state;
  const keys = [sent, running, steered].map((projection) => timelineRows(projection)[0]?.key);
  expect(new Set(keys).size).toBe(1);
});

// Case and the full stop don't matter to a quiet reply, but "No updates" is already another text.
// A failed run keeps its reply row even when the words are quiet.
test.each([
  ["No update.", "completed", ["message"]],
  ["no UPDATE", "completed", ["message"]],
  ["No updates", "completed", ["message", "reply"]],
  ["No update.", "failed", ["message", "reply"]],
] as const)("a routine's reply %j that has %s leaves the rows %j", (text, status, kinds) => {
  const [message, reply] = storedRun("r1", 1);
  const content = { type: "assistant", events: [word(text)] } as const;
  const rows = timelineRows(
    project({ ...message, origin: "routine" }, { ...reply, status, content }),
  );
  expect(rows.map(({ kind }) => kind)).toEqual(kinds);
  // The message is marked quiet exactly when its reply has been left out, so one row means true
  // and two mean false.
  expect(rows[0]).toMatchObject({ isQuiet: kinds.length === 1 });
});

test("a notice is a message of its own, not a reply", () => {
  const [, reply] = storedRun("r1", 1);
  const content = { type: "notice", kind: "goal", text: "Goal reached" } as const;
  // Matching against an array checks its length too, so a reply row beside the message would fail
  // here.
  expect(timelineRows(project({ ...reply, content }))).toMatchObject([{ kind: "message" }]);
});
