import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createCloseAsk } from "./close-ask.ts";
import { createQuitFlow, NEW_HQ_IS_LOST, type QuitFlowDeps } from "./quit-flow.ts";
import { stopHqForQuit } from "./stop-hq.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const settle = () => vi.advanceTimersByTimeAsync(0);

function flowWith(given: Partial<Record<keyof QuitFlowDeps, unknown>> = {}) {
  const deps = {
    closeSheetSeen: async (): Promise<boolean> => false,
    hideToTray: vi.fn(),
    askPage: vi.fn(async () => true),
    noticeHqStopping: vi.fn(),
    stopHq: vi.fn(async () => undefined),
    quit: vi.fn(),
    relaunch: vi.fn(),
    confirm: vi.fn(async () => true),
    losses: () => "",
    hasTray: () => true,
    hqRuns: () => true,
    isHqHere: async () => true,
    isHqElsewhere: async () => false,
    windowFocused: () => true,
    windowExists: () => true,
    showWindow: vi.fn(),
    ...given,
  };
  const flow = createQuitFlow(deps as unknown as QuitFlowDeps);
  const askToQuit = () => {
    const event = { preventDefault: vi.fn() };
    flow.onBeforeQuit(event);
    return event.preventDefault.mock.calls.length === 0;
  };
  return { flow, deps, askToQuit };
}

const sheetSeen = async () => true;
const settingsTorn = async () => Promise.reject(new Error("torn file"));

test.each([
  ["the HQ is stopped", { hqRuns: () => false }, "hides"],
  ["the user has seen the sheet", { closeSheetSeen: sheetSeen }, "hides"],
  ["the page takes over", {}, "asks"],
  ["it is minimised", { windowFocused: () => false }, "asks in sight"],
  ["the page is silent", { askPage: vi.fn(async () => false) }, "asks and hides"],
  ["the settings can't be read", { closeSheetSeen: settingsTorn }, "asks"],
] as const)("closing the window when %s", async (_case, given, outcome) => {
  const { flow, deps } = flowWith(given);
  flow.requestClose();
  await settle();
  expect(deps.showWindow).toHaveBeenCalledTimes(outcome.endsWith("in sight") ? 1 : 0);
  expect(deps.askPage).toHaveBeenCalledTimes(outcome.startsWith("asks") ? 1 : 0);
  expect(deps.hideToTray).toHaveBeenCalledTimes(outcome.endsWith("hides") ? 1 : 0);
});

test.each([
  ["the HQ is stopped", { hqRuns: () => false }, true, []],
  ["there is no tray", { hasTray: () => false }, false, ["askPage"]],
  ["the window has the focus", {}, false, ["askPage"]],
  ["the window is hidden", { windowFocused: () => false }, false, ["showWindow", "askPage"]],
  ["there is no window", { windowExists: () => false }, false, ["hideToTray"]],
  ["the sheet was seen", { closeSheetSeen: sheetSeen }, false, ["hideToTray"]],
] as const)("a request to quit when %s", async (_case, given, goesAhead, steps) => {
  const { flow, deps, askToQuit } = flowWith(given);
  expect(askToQuit()).toBe(goesAhead);
  await settle();
  expect(flow.isQuitting()).toBe(goesAhead);
  for (const step of ["askPage", "showWindow", "hideToTray"] as const) {
    expect(deps[step]).toHaveBeenCalledTimes(steps.some((each) => each === step) ? 1 : 0);
  }
});

test.each([
  ["the page is silent", { askPage: vi.fn(async () => false) }],
  ["the sheet was seen", { closeSheetSeen: sheetSeen }],
  ["there is no window", { windowExists: () => false }],
])("without a tray a request to quit is one when %s, and leaves the HQ", async (_case, given) => {
  const { flow, deps, askToQuit } = flowWith({ hasTray: () => false, ...given });
  expect(askToQuit()).toBe(false);
  await settle();
  expect(flow.isQuitting()).toBe(true);
  expect(deps.quit).toHaveBeenCalledOnce();
  expect(deps.stopHq).not.toHaveBeenCalled();
  expect(deps.hideToTray).not.toHaveBeenCalled();
});

test("a quit that loses something is asked about", async () => {
  const losses = () => NEW_HQ_IS_LOST;
  const confirm = vi.fn(async () => true).mockResolvedValueOnce(false);
  const { flow, deps, askToQuit } = flowWith({ hqRuns: () => false, losses, confirm });
  for (const quits of [0, 1]) {
    expect(askToQuit()).toBe(false);
    await settle();
    expect(deps.quit).toHaveBeenCalledTimes(quits);
  }
  expect([askToQuit(), flow.isQuitting()]).toEqual([true, true]);

  const { deps: fromPage, flow: ofPage } = flowWith({ losses, confirm: async () => false });
  await ofPage.quitAlone();
  expect(fromPage.quit).not.toHaveBeenCalled();

  const { deps: fromTray, flow: other } = flowWith({ losses });
  await other.quitHqFromTray();
  const question = { detail: expect.stringContaining("deploy it again") };
  expect(fromTray.confirm).toHaveBeenCalledExactlyOnceWith(expect.objectContaining(question));
});

test.each([
  ["only elsewhere", [false, true], "Quit", /running\.$/],
  ["also elsewhere", [true, true], "Quit and stop HQ", /running\. The HQ on this computer stops/],
  ["here", [true, false], "Quit and stop HQ", /^Your phone and web app lose this HQ/],
  ["nowhere yet", [false, false], "Quit", /^$/],
] as const)("a quit with an HQ %s says what ends with it", async (...row) => {
  const [, [isHqHere, isHqElsewhere], button, detail] = row;
  const confirm = vi.fn(async () => false);
  const { flow } = flowWith({
    confirm,
    isHqHere: async () => isHqHere,
    isHqElsewhere: async () => isHqElsewhere,
  });
  await flow.quitHqFromTray();
  expect(confirm).toHaveBeenCalledWith(
    expect.objectContaining({
      buttons: ["Cancel", button],
      detail: expect.stringMatching(detail),
    }),
  );
});

test("an announced quit that never comes brings the questions back", async () => {
  const { flow, askToQuit } = flowWith();
  flow.allowQuitFor(10_000);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(flow.isQuitting()).toBe(false);

  flow.allowQuitFor(10_000);
  expect(askToQuit()).toBe(true);
  await vi.advanceTimersByTimeAsync(10_000);
  expect(flow.isQuitting()).toBe(true);
});

test("quitting with the HQ needs a yes, stops it once and always ends in a quit", async () => {
  const refused = flowWith({ confirm: async () => false });
  const remember = vi.fn(async () => undefined);
  await refused.flow.quitHqFromTray(remember);
  expect(remember).not.toHaveBeenCalled();
  expect(refused.flow.isQuitting()).toBe(false);

  const confirm = vi.fn<QuitFlowDeps["confirm"]>(async () => true);
  const stopHq = vi.fn(async () => Promise.reject(new Error("no")));
  const { flow, deps } = flowWith({ confirm, stopHq });
  await Promise.all([flow.quitHqFromTray(), flow.quitHqFromTray()]);
  await flow.quitHqFromTray();
  // The second question closes the first, and a third isn't needed.
  expect(confirm.mock.calls.map(([{ signal }]) => signal?.aborted)).toEqual([true, false]);
  expect(deps.noticeHqStopping).toHaveBeenCalledOnce();
  expect(deps.stopHq).toHaveBeenCalledOnce();
  expect(deps.quit).toHaveBeenCalledOnce();
});

test("another quit doesn't cut off the stop of the HQ, unless the system ends", async () => {
  const stopped = Promise.withResolvers<undefined>();
  const { flow, deps, askToQuit } = flowWith({ stopHq: () => stopped.promise });
  const quit = flow.quitWithHq();
  await flow.quitAlone();
  expect(askToQuit()).toBe(false);
  stopped.resolve(undefined);
  await quit;
  expect(deps.quit).toHaveBeenCalledOnce();
  expect(askToQuit()).toBe(true);

  const hanging = flowWith({ stopHq: () => new Promise(() => undefined) });
  void hanging.flow.quitWithHq();
  hanging.flow.allowQuitFor(10_000);
  expect(hanging.askToQuit()).toBe(true);
});

type Quitting = ReturnType<typeof flowWith>;

test.each<[string, (quitting: Quitting) => unknown, number]>([
  ["during the stop of its HQ starts again", () => undefined, 1],
  ["then and quit by key does not", ({ askToQuit }) => askToQuit(), 0],
  ["then and quit by its page does not", ({ flow }) => void flow.quitAlone(), 0],
  ["then and quit from the tray does not", ({ flow }) => void flow.quitHqFromTray(), 0],
])("orvanta that is opened %s", async (_case, quitAgain, times) => {
  const stopped = Promise.withResolvers<undefined>();
  const quitting = flowWith({ stopHq: () => stopped.promise });
  const { flow, deps } = quitting;
  flow.onOpened();
  const quit = flow.quitWithHq();
  flow.onOpened();
  quitAgain(quitting);
  await settle();
  stopped.resolve(undefined);
  await quit;
  expect(deps.relaunch).toHaveBeenCalledTimes(times);
  expect(deps.quit).toHaveBeenCalledOnce();
});

test("neither a hanging clean-up nor a hanging HQ holds up the quit", async () => {
  const never = () => new Promise<void>(() => undefined);
  const stop = vi.fn(never);
  const stopped = stopHqForQuit({ cleanUp: never, stop });
  const outcome = expect(stopped).rejects.toThrow("The HQ did not stop in time");
  await vi.advanceTimersByTimeAsync(2000);
  expect(stop).toHaveBeenCalledOnce();
  await vi.advanceTimersByTimeAsync(20_000);
  await outcome;
});

test("the page is asked once and has a second to answer", async () => {
  const send = vi.fn(() => true);
  const close = createCloseAsk(send);
  const [first, second] = [close.ask("hide"), close.ask("hide")];
  await vi.advanceTimersByTimeAsync(1000);
  expect([await first, await second, send.mock.calls.length]).toEqual([false, false, 1]);

  const third = close.ask("hide");
  close.ack();
  expect(await third).toBe(true);
  expect(await createCloseAsk(() => false).ask("hide")).toBe(false);
});
