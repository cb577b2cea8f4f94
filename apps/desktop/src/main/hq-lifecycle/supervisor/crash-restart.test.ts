import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createHqCrashRestart } from "./crash-restart.ts";

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

const SECOND = 1000;

function restartOf(start: () => Promise<unknown>) {
  const given = { mayStart: true, isGone: true };
  const onGivenUp = vi.fn();
  const restart = createHqCrashRestart({
    mayStart: async () => given.mayStart,
    start,
    isHqGone: async () => given.isGone,
    whyItEnded: async () => "It does not last.",
    onGivenUp,
  });
  return { restart, given, onGivenUp };
}

test("a lost HQ is started after 2, 10 and 30 s, then the user is told once", async () => {
  vi.spyOn(console, "warn").mockReturnValue();
  const starts: number[] = [];
  const { restart, onGivenUp } = restartOf(async () => {
    starts.push(Date.now() / SECOND);
    throw new Error("exited with code 1");
  });
  void restart.onHqExited();
  void restart.onPoll("unhealthy");
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  await restart.onPoll("unhealthy");
  expect(starts).toEqual([2, 12, 42]);
  expect(onGivenUp).toHaveBeenCalledOnce();
  expect(restart.givenUpFor()).toBe("exited with code 1");

  await restart.onPoll("healthy");
  expect(restart.givenUpFor()).toBeNull();
  void restart.onPoll("unhealthy");
  await vi.advanceTimersByTimeAsync(2 * SECOND);
  expect(starts).toHaveLength(4);
});

test("an HQ that ends soon after each start is not started for ever", async () => {
  const starts: number[] = [];
  const end = () => void restart.onHqExited();
  const lives = [5, 5, 100, 5, 5, 5];
  const { restart, onGivenUp } = restartOf(async () => {
    starts.push(Date.now() / SECOND);
    setTimeout(end, (lives.shift() ?? 0) * SECOND);
    return "the HQ";
  });
  end();
  await vi.advanceTimersByTimeAsync(1000 * SECOND);
  // The third one lasted, so its end is a new one.
  expect(starts).toEqual([2, 17, 52, 154, 169, 204]);
  expect(onGivenUp).toHaveBeenCalledOnce();
  expect(restart.givenUpFor()).toBe("It does not last.");
  expect(restart.isInCharge()).toBe(true);
});

test("an HQ that ends for replaced files is started each time", async () => {
  const starts: number[] = [];
  const { restart, onGivenUp } = restartOf(async () => {
    starts.push(Date.now() / SECOND);
    if (starts.length < 5) setTimeout(() => void restart.onHqExited(4), 5 * SECOND);
  });
  void restart.onHqExited(4);
  await vi.advanceTimersByTimeAsync(100 * SECOND);
  expect(starts).toEqual([2, 9, 16, 23, 30]);
  expect(onGivenUp).not.toHaveBeenCalled();
});

test("an HQ whose files are replaced while it starts is not made to wait as after a crash", async () => {
  const starts: number[] = [];
  const { restart } = restartOf(async () => {
    starts.push(Date.now() / SECOND);
    if (starts.length === 1) void restart.onHqExited(4);
  });
  void restart.onHqExited(4);
  await vi.advanceTimersByTimeAsync(5 * SECOND);
  void restart.onPoll("unhealthy");
  await vi.advanceTimersByTimeAsync(5 * SECOND);
  expect(starts).toEqual([2, 7]);
});

test("a silent HQ that lives, and one that may not start, are left alone", async () => {
  const start = vi.fn(async () => undefined);
  const { restart, given, onGivenUp } = restartOf(start);
  given.isGone = false;
  await restart.onPoll("unhealthy");
  given.mayStart = false;
  const recovered = restart.onHqExited();
  await vi.advanceTimersByTimeAsync(60 * SECOND);
  await recovered;
  expect(start).not.toHaveBeenCalled();
  expect(onGivenUp).not.toHaveBeenCalled();
});
