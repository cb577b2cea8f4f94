/*
 * Runs the queue, the preference, the account's changes and the launch session together against a
 * fake client. `setUp` builds a fresh set for each test, and its `sent` lists the batches that
 * reached the client, including those that failed there. Time is faked, so a test moves the clock
 * itself, and holds a promise open to put a reset or a refusal in the middle of a call.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { createAccountAnalytics } from "./account-analytics.ts";
import { type AnalyticsOptions, createDesktopAnalytics } from "./desktop-analytics.ts";
import { createLaunchAnalyticsSession } from "./launch-session.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Moves no time, so the ten-second timer stays put, but lets the promises that are ready run on.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);
const down = new Error("down");
const crash = { event: "app_error", timestamp: "2026-01-01T00:00:00Z" };

function setUp() {
  type Client = AnalyticsOptions["client"];
  /** What the account has stored. */
  const isAllowed = vi.fn(async () => true);
  const client = {
    sendEvents: vi.fn<Client["sendEvents"]>(async () => {}),
    getFlags: vi.fn<Client["getFlags"]>(async () => ({ tasks: true })),
    // The preference is read through `isAllowed`, so that a test can delay, refuse or fail the
    // read by changing that one mock.
    getAnalyticsPreference: async () => ({ enabled: await isAllowed(), available: true }),
    setAnalyticsEnabled: async (enabled: boolean) => enabled,
  };
  const isSignedIn = vi.fn(async () => true);
  const onConsentChange = vi.fn();
  const replayErrors = vi.fn();
  const analytics = createDesktopAnalytics({
    client,
    isSignedIn,
    onConsentChange,
    channel: "dev",
    appVersion: "1.0.0",
  });
  const session = createLaunchAnalyticsSession({ analytics, replayErrors });
  return {
    ...{ client, isAllowed, isSignedIn, onConsentChange, replayErrors, analytics, session },
    account: createAccountAnalytics(analytics, session),
    // One list of names per call, in the order of the calls. A failed call counts too, which is
    // how the retries become visible.
    sent: () => client.sendEvents.mock.calls.map(([{ events }]) => events.map((e) => e.event)),
    async send(...names: string[]) {
      for (const name of names) analytics.track(name);
      await analytics.flush();
    },
  };
}

/**
 * `to` is left out: `numbers(0, 3)` gives "0", "1" and "2".
 */
const numbers = (from: number, to: number) =>
  Array.from({ length: to - from }, (_, index) => String(from + index));

describe("the queue", () => {
  test("leaves ten seconds after its first event, or at once with the twentieth", async () => {
    const { analytics, sent } = setUp();
    analytics.track("a");
    await vi.advanceTimersByTimeAsync(9000);
    // The second event doesn't start the timer again: 9000 ms and the 1000 ms below make the ten
    // seconds since "a".
    analytics.track("b");
    expect(sent()).toEqual([]);
    await vi.advanceTimersByTimeAsync(1000);
    for (const name of numbers(0, 20)) analytics.track(name);
    // No time passes here, so it is the twentieth event that sends the batch and not the timer.
    await settle();
    expect(sent()).toEqual([["a", "b"], numbers(0, 20)]);
  });

  test("keeps the last two hundred and sends fifty at a time", async () => {
    const { send, sent } = setUp();
    await send(...numbers(0, 201));
    // The 201st event pushes out the oldest, "0". The rest leave as 1 to 50, 51 to 100, 101 to 150
    // and 151 to 200.
    expect(sent()).toEqual([1, 51, 101, 151].map((from) => numbers(from, from + 50)));
  });

  test("tries each event twice", async () => {
    const { client, send, sent } = setUp();
    client.sendEvents.mockRejectedValue(down);
    for (const names of [["a"], ["b"], [], []]) await send(...names);
    // "a" fails alone and is kept for a retry. The next batch is "a" and "b"; when it fails, just
    // its fresh part, "b", is kept. After the third failure nothing is left, so the fourth flush
    // makes no call.
    expect(sent()).toEqual([["a"], ["a", "b"], ["b"]]);
  });

  test("drops what happened without an account", async () => {
    const { isSignedIn, send, sent } = setUp();
    // A failed check counts as signed out, so "before" is taken from the queue and dropped, not
    // kept for the next account.
    isSignedIn.mockRejectedValueOnce(down);
    await send("before");
    await send("after");
    expect(sent()).toEqual([["after"]]);
  });
});

describe("the preference", () => {
  test.each([
    [true, [["a"], ["app_error"]]],
    [false, []],
  ])("holds all back until it was read as %s", async (enabled, batches) => {
    const { analytics, isAllowed, send, sent } = setUp();
    isAllowed.mockRejectedValue(down);
    const delivered = vi.fn();
    void analytics.deliver([crash]).then(delivered);
    await send("a");
    // The failed read leaves the preference unknown: "a" stays in the queue, and `deliver` hasn't
    // answered yet.
    expect([sent(), delivered.mock.calls]).toEqual([[], []]);

    isAllowed.mockResolvedValue(enabled);
    await send();
    await settle();
    // Sorted, because the report and the queued batch leave on separate paths and their order
    // doesn't matter here.
    expect(sent().sort()).toEqual(batches);
    // True also after a refusal: an unwanted report is dealt with, so whoever keeps it may let it
    // go.
    expect(delivered).toHaveBeenCalledWith(true);
  });

  test("a refusal drops what waits, also a batch that fails afterwards", async () => {
    const { analytics, client, onConsentChange, send, sent } = setUp();
    const sending = Promise.withResolvers<void>();
    client.sendEvents.mockReturnValueOnce(sending.promise);
    const flushed = send("on its way");
    await settle();
    analytics.track("queued");
    await analytics.savePreference(false);
    expect(onConsentChange).toHaveBeenLastCalledWith(false);
    // The batch fails after the refusal was stored. It must not go to the retries, or the later
    // yes would send it again.
    sending.reject(down);
    await flushed;
    analytics.track("refused");
    await analytics.savePreference(true);
    await send("allowed");
    expect(sent()).toEqual([["on its way"], ["allowed"]]);
  });

  test("a refusal holds all back from the click on, until it fails", async () => {
    const { analytics, client, send, sent } = setUp();
    await send("before");
    const storing = Promise.withResolvers<boolean>();
    // Keeps the refusal on its way to the account, where the last known preference is still a yes.
    client.setAnalyticsEnabled = () => storing.promise;
    const refused = analytics.savePreference(false);
    await send("meanwhile");
    // False asks the caller to keep the report, since the refusal may yet fail.
    expect(await analytics.deliver([crash])).toBe(false);
    expect(sent()).toEqual([["before"]]);
    storing.reject(down);
    await expect(refused).rejects.toThrow("down");
    // The failed save lifts the hold and sets a new timer for the waiting queue, so "meanwhile"
    // leaves without another `track`.
    await vi.advanceTimersByTimeAsync(10_000);
    expect(sent()).toEqual([["before"], ["meanwhile"]]);
  });

  test("a slow read doesn't undo a refusal", async () => {
    const { analytics, isAllowed, send, sent } = setUp();
    const reading = Promise.withResolvers<boolean>();
    isAllowed.mockReturnValueOnce(reading.promise);
    // The read starts first and answers yes late. Preference calls run in turn, so the refusal is
    // applied after it and stands.
    const both = [
      analytics.loadPreference(analytics.accountSignal()),
      analytics.savePreference(false),
    ];
    await settle();
    reading.resolve(true);
    await Promise.all(both);
    await send("a");
    expect(sent()).toEqual([]);
  });

  test("isn't available without an account", async () => {
    const { analytics, isSignedIn, onConsentChange } = setUp();
    isSignedIn.mockResolvedValue(false);
    expect(await analytics.getPreference()).toEqual({ enabled: false, available: false });
    // Having no account isn't a refusal, so the consent that was last reported stays as it is.
    expect(onConsentChange).not.toHaveBeenCalled();
  });
});

describe("a change of the account", () => {
  test.each(["bearer", "preference"])("while the %s is awaited sends nothing", async (awaited) => {
    const { analytics, isAllowed, isSignedIn, send, sent } = setUp();
    const late = Promise.withResolvers<boolean>();
    // The chosen call hangs until after the reset, and then answers yes. The events must stay back
    // because the account has changed, not because of the answer.
    (awaited === "bearer" ? isSignedIn : isAllowed).mockReturnValueOnce(late.promise);
    const flushed = send("first account");
    const delivered = analytics.deliver([crash]);
    await settle();
    analytics.reset();
    late.resolve(true);
    await flushed;
    expect(await delivered).toBe(false);

    // Nor does the first account's yes count for the second.
    isAllowed.mockResolvedValue(false);
    await send("second account");
    expect(sent()).toEqual([]);
  });

  test("ends a send without a second try, and drops late flags", async () => {
    const { analytics, client, send, sent } = setUp();
    // This send settles only through its signal, so the test would hang if the reset didn't abort
    // it.
    client.sendEvents.mockImplementationOnce(
      (_batch, signal) => new Promise((_, reject) => signal.addEventListener("abort", reject)),
    );
    const flushed = send("first account");
    await settle();
    // The flags are asked for, but the reset comes before their answer can be stored.
    const refreshed = analytics.refreshFlags(analytics.accountSignal());
    analytics.reset();
    await Promise.all([flushed, refreshed]);
    await send("second account");
    expect(sent()).toEqual([["first account"], ["second account"]]);
    expect(analytics.flags()).toEqual({});
  });

  test.each([false, true])(
    "a sign-out waits two seconds at most (overtaken: %s)",
    async (isOvertaken) => {
      const { account, client, sent } = setUp();
      // A send that never settles leaves the time limit as the only way out of the wait.
      client.sendEvents.mockReturnValue(new Promise(() => {}));
      const forgetToken = vi.fn();
      const signedOut = account.signOut(forgetToken);
      await vi.advanceTimersByTimeAsync(1999);
      expect(sent()).toEqual([["signed_out"]]);
      expect(forgetToken).not.toHaveBeenCalled();
      // The reset aborts the signal that the sign-out took at its start. Forgetting the token now
      // would hit the account that came after.
      if (isOvertaken) account.reset();
      await vi.advanceTimersByTimeAsync(1);
      expect(await signedOut).toBe(!isOvertaken);
      expect(forgetToken).toHaveBeenCalledTimes(isOvertaken ? 0 : 1);
    },
  );
});

test("a launch waits for its account, counts once, and refreshes the flags until it stops", async () => {
  const { analytics, client, isSignedIn, replayErrors, send, sent, session } = setUp();
  isSignedIn.mockResolvedValueOnce(false);
  expect(await session.start()).toBe(false);
  // Both calls race for the same waiting launch: one opens it and answers true, the other finds
  // nothing left to resume.
  expect(await Promise.all([session.resume(), session.resume()])).toEqual([true, false]);
  expect(await session.resume()).toBe(false);
  session.openIfNone();
  await send();
  expect(sent()).toEqual([["app_opened"]]);
  expect(replayErrors).toHaveBeenCalledOnce();

  client.getFlags.mockResolvedValue({ tasks: false });
  await vi.advanceTimersByTimeAsync(600_000);
  expect(analytics.flags()).toEqual({ tasks: false });
  session.stop();
  // A timer left behind would go on asking for flags after the stop.
  expect(vi.getTimerCount()).toBe(0);
});
