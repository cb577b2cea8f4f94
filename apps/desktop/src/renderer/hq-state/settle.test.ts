import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { answerLost } from "../testing/fake-bridge.ts";
import { resetHqStores } from "./hq-store.ts";
import { settle, settleBySending, settleState } from "./settle.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const lost = () => Promise.reject(answerLost());
const unreadable = () => Promise.reject(new Error("HQ is not reachable."));

/** What a change ends with, and when, in seconds. */
async function outcomeOf(change: Promise<unknown>) {
  const start = Date.now();
  const ended = change.then(
    (answer) => answer,
    (failure) => failure,
  );
  const [outcome] = await Promise.all([
    ended.then((end) => [end, Math.round((Date.now() - start) / 1000)]),
    vi.advanceTimersByTimeAsync(60_000),
  ]);
  return outcome;
}

test.each([
  ["that was made", async () => "made", ["made", 0]],
  ["that was not made", async () => null, [new Error("HQ did not answer. Try again."), 1]],
])("a change %s is known for that although its answer was lost", async (_, look, outcome) => {
  expect(await outcomeOf(settle(lost, look))).toEqual(outcome);
});

test("a change is not given up while a slow HQ may still be at it", async () => {
  const late = () => new Promise((_, fail) => setTimeout(() => fail(answerLost()), 10_000));
  const look = vi.fn(async (): Promise<string | null> => "run");
  for (let looks = 0; looks < 4; looks += 1) look.mockImplementationOnce(async () => null);
  const [unknown] = (await outcomeOf(settle(late, look))) as [OutcomeUnknownError];
  expect(await unknown.outcome).toBe("run");
});

test.each([
  ["that is there", "made", "made", 1],
  ["that isn't there", null, true, 2],
])("a state %s is asked for again only where that is needed", async (_, found, outcome, sends) => {
  const send = vi.fn(async () => undefined).mockImplementationOnce(lost);
  expect(await outcomeOf(settleState(send, async () => found))).toEqual([outcome, 0]);
  expect(send).toHaveBeenCalledTimes(sends);
});

test("a refusal is final, and nothing is looked up", async () => {
  const look = vi.fn(async () => "made");
  const refused = () => Promise.reject(new Error("The name is taken."));
  expect(await outcomeOf(settle(refused, look))).toEqual([new Error("The name is taken."), 0]);
  expect(look).not.toHaveBeenCalled();
});

test("while the HQ can't be read nobody claims to know, and the truth is told as soon as it can", async () => {
  const look = vi.fn(async () => "made").mockImplementationOnce(unreadable);
  for (let reads = 0; reads < 4; reads += 1) look.mockImplementationOnce(unreadable);
  const [unknown, seconds] = (await outcomeOf(settle(lost, look))) as [OutcomeUnknownError, number];
  expect([unknown, seconds]).toEqual([expect.any(OutcomeUnknownError), 4]);
  expect(await unknown.outcome).toBe("made");
});

test("a change that is sent again ends with the HQ's refusal, and isn't sent for ever", async () => {
  const send = vi
    .fn(() => Promise.reject(new Error("The disk is full.")))
    .mockImplementationOnce(lost);
  expect(await outcomeOf(settleBySending(send))).toEqual([new Error("The disk is full."), 0]);
  expect(send).toHaveBeenCalledTimes(2);
});

test("another HQ is never asked what became of a change", async () => {
  const look = vi.fn(async () => "made");
  const change = settle(async () => {
    resetHqStores();
    throw answerLost();
  }, look);
  expect(await outcomeOf(change)).toEqual([
    new Error(
      "You changed to another HQ before the answer came. Change back to see whether this was done.",
    ),
    0,
  ]);
  expect(look).not.toHaveBeenCalled();
});
