/*
 * Plays crashes, failed loads and hangs to installWindowRecovery and checks when it reloads, asks
 * or quits. Event emitters take the place of the window and its page, and a settable clock that of
 * performance.now. Each question becomes an entry in boxes, which a test answers by its button's
 * label; the code under test can also close it through its abort signal.
 */
import { EventEmitter } from "node:events";
import type { BrowserWindow, MessageBoxOptions } from "electron";
import { expect, test, vi } from "vitest";
import { installWindowRecovery } from "./window-recovery.ts";

const MINUTE = 60_000;

/** A window whose boxes stay open until a test answers them or the recovery closes them. */
function recoveringWindow() {
  const page = Object.assign(new EventEmitter(), {
    reload: vi.fn(),
    forcefullyCrashRenderer: vi.fn(() => crash()),
  });
  const window = Object.assign(new EventEmitter(), { webContents: page, isDestroyed: () => false });
  const clock = { now: 0 };
  // The reload limit reads this clock, so minutes pass by setting a number.
  vi.spyOn(performance, "now").mockImplementation(() => clock.now);
  const boxes: { title: string | undefined; choose: (label: string) => Promise<void> }[] = [];
  const quit = vi.fn();

  installWindowRecovery(window as unknown as BrowserWindow, {
    ask: (options: MessageBoxOptions & { signal: AbortSignal }) => {
      const { promise, resolve } = Promise.withResolvers<number>();
      const box = {
        title: options.title,
        choose: async (label: string) => {
          // The real dialog answers with a button's index, so the label is looked up; an unknown
          // one gives -1.
          resolve(options.buttons?.indexOf(label) ?? -1);
          await settle();
        },
      };
      boxes.push(box);
      options.signal.addEventListener("abort", () => {
        // Only a closed box leaves the list. An answered one stays, so the next question is
        // boxes[1].
        boxes.splice(boxes.indexOf(box), 1);
        resolve(options.cancelId ?? -1);
      });
      return promise;
    },
    quit,
    isQuitting: () => false,
  });
  // setImmediate runs after the pending promise callbacks, by when the recovery has acted on the
  // answer.
  const settle = () => new Promise((resolve) => setImmediate(resolve));
  const crash = (reason = "crashed") => {
    page.emit("render-process-gone", {}, { reason });
  };
  return { window, page, boxes, clock, quit, crash, settle };
}

const CRASHED = "The orvanta window stopped working";
const HANGS = "The orvanta window does not respond";

test("three losses within 5 minutes reload silently, the fourth asks", async () => {
  const { page, boxes, clock, crash, quit } = recoveringWindow();
  // A clean exit neither reloads nor uses up one of the three.
  crash("clean-exit");
  for (const minute of [0, 1, 4]) {
    clock.now = minute * MINUTE;
    crash();
  }
  expect(page.reload).toHaveBeenCalledTimes(3);
  // One millisecond before the reload at minute 0 expires, all three still count. The second crash
  // finds the question open and adds no other.
  clock.now = 5 * MINUTE - 1;
  crash();
  crash();
  expect(boxes.map(({ title }) => title)).toEqual([CRASHED]);
  await boxes[0]?.choose("Reload window");
  expect(page.reload).toHaveBeenCalledTimes(4);

  // The first reload is forgotten by now; the one from the box never counted.
  clock.now = 5 * MINUTE;
  // The reload at minute 0 is now exactly 5 minutes old and drops out, which leaves those at 1 and
  // 4 and room for one more.
  crash();
  expect(page.reload).toHaveBeenCalledTimes(5);
  crash();
  await boxes[1]?.choose("Quit orvanta…");
  expect(quit).toHaveBeenCalledOnce();
  // The user didn't confirm the quit.
  expect(page.reload).toHaveBeenCalledTimes(6);
});

test("a page whose files are away is loaded again, and one that was only told to stay isn't", () => {
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  const { page } = recoveringWindow();
  const fail = (code: number, isMainFrame: boolean) =>
    page.emit("did-fail-load", {}, code, "", "", isMainFrame);
  // The first is a navigation that was told to stay, the second a failure in a subframe; neither
  // starts the timer.
  fail(-3, true);
  fail(-6, false);
  vi.runAllTimers();
  expect(page.reload).not.toHaveBeenCalled();
  fail(-6, true);
  vi.runAllTimers();
  expect(page.reload).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test("a page that answers again closes the question about it", async () => {
  const { window, page, boxes, settle } = recoveringWindow();
  window.emit("unresponsive");
  // The repeated event is ignored while the first question is open.
  window.emit("unresponsive");
  expect(boxes.map(({ title }) => title)).toEqual([HANGS]);
  window.emit("responsive");
  await settle();
  expect(boxes).toEqual([]);
  expect(page.forcefullyCrashRenderer).not.toHaveBeenCalled();
});

test("reloading a hung page counts as one of the automatic reloads", async () => {
  const { window, page, boxes, crash } = recoveringWindow();
  window.emit("unresponsive");
  await boxes[0]?.choose("Reload window");
  // With the forced crash, these two make three reloads at time 0. The next forced crash is over
  // the limit, so it brings up the other question.
  crash();
  crash();
  expect(page.reload).toHaveBeenCalledTimes(3);
  window.emit("unresponsive");
  await boxes[1]?.choose("Reload window");
  expect(boxes.map(({ title }) => title)).toEqual([HANGS, HANGS, CRASHED]);
});
