import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { OutcomeUnknownError } from "../asking/outcome-unknown.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { answerLost } from "../testing/fake-bridge.ts";
import { settle } from "./settle.ts";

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

test("a slow HQ is neither hurried nor misjudged: it answers, or a look finds what it did", async () => {
  const after = (seconds: number) => () =>
    new Promise((resolve) => setTimeout(resolve, seconds * 1000, "answered"));
  const [late] = (await outcomeOf(settle(after(50), async () => null))) as [OutcomeUnknownError];
  expect(await late.outcome).toBe("answered");
  const look = vi.fn(async () => "made").mockImplementationOnce(unreadable);
  expect(await outcomeOf(settle(() => new Promise(() => {}), look))).toEqual(["made", 11]);
  expect(await outcomeOf(settle(after(9), look))).toEqual(["answered", 9]);
  expect(look).toHaveBeenCalledTimes(2);
});

test("a change that nobody can look at is sent once, and said to be perhaps done", async () => {
  const send = vi.fn(lost);
  const [failure] = (await outcomeOf(settle(send))) as [Error];
  expect(failure.message).toMatch(/^HQ did not answer\. It may still have done this/);
  expect(send).toHaveBeenCalledOnce();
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

test("another HQ is never asked what became of a change", async () => {
  const look = vi.fn(async () => "made");
  const change = settle(async () => {
    resetHqStores();
    throw answerLost();
  }, look);
  expect(await outcomeOf(change)).toEqual([
    expect.objectContaining({
      message:
        "You changed to another HQ before the answer came. Change back to see whether this was done.",
      kind: "hqAnswerLost",
    }),
    0,
  ]);
  expect(look).not.toHaveBeenCalled();
});
