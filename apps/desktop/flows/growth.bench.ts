import { globSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { test, vi } from "vitest";
import { type SeedOptions, seedFolder } from "../../hq/src/seed/seed-folder.ts";
import { AFTER_SETUP, type AppHome, type RunningApp, startApp } from "./support/app.ts";
import { report } from "./support/bench-report.ts";
import { endOfReply, messageBox, send } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { endHqs, runningHqs } from "./support/hq-processes.ts";
import { hqFrames, hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { processorSecondsOf } from "./support/processor-time.ts";
import { median, timeOfStart } from "./support/start-time.ts";

const GOAL = 1.25;
const STARTS = 5;
const MESSAGES = 5;
const REST_SECONDS = 60;

const FEW = { agents: 5, conversations: 50, messages: 200, questions: 10 };
const INSTALLATIONS = {
  few: FEW,
  chats: { ...FEW, conversations: 5000, messages: 20_000 },
  agents: { ...FEW, agents: 100 },
  questions: { ...FEW, conversations: 1000, messages: 4000, questions: 1000 },
};
type Kind = keyof typeof INSTALLATIONS;
const KINDS = Object.keys(INSTALLATIONS) as Kind[];

/** What one thing cost, in each installation. */
type Costs = Readonly<Record<Kind, number>>;

/** All that was ever gathered lies idle here, so none of it may cost anything. */
test("what grows with the years", async () => {
  const homes = await each((kind) => installation(INSTALLATIONS[kind]));

  const times = { few: [], chats: [], agents: [], questions: [] } as Record<Kind, number[]>;
  // In turns, so that all meet the same computer.
  for (let round = 0; round < STARTS; round += 1) {
    for (const kind of KINDS) times[kind].push(await timeOfStart({ home: homes[kind] }));
  }
  const startRequests = await each((kind) => requestsOfStart(homes[kind]));

  const apps = await each((kind) => startApp({ home: homes[kind] }));
  const messages = await each((kind) => costOfMessage(apps[kind]));
  const keys = await each((kind) => timeOfKey(apps[kind]));
  const inbox = await each((kind) => requestsOfInbox(apps[kind]));
  const shown = await restOfAll(apps);
  for (const kind of KINDS) await hide(apps[kind]);
  const hidden = await restOfAll(apps);

  const row = (what: string, unit: string, costs: Costs, ...large: Kind[]) =>
    large.map((kind): [string, string, string] => [
      `${what}, ${WITH[kind]}`,
      `${(costs[kind] / costs.few).toFixed(2)} x ${Number(costs.few.toPrecision(2))} ${unit}`,
      `${GOAL} x`,
    ]);
  const of = <Cost>(costs: Record<Kind, Cost>, read: (cost: Cost) => number): Costs =>
    Object.fromEntries(KINDS.map((kind) => [kind, read(costs[kind])])) as Costs;

  const rows = [
    ...row("A start", "ms", of(times, median), "chats", "agents"),
    ...row("  its requests", "", startRequests, "chats", "agents"),
    ...row(
      "A message: requests",
      "",
      of(messages, (cost) => cost.requests),
      "chats",
      "agents",
    ),
    ...row(
      "  the HQ's work",
      "ms",
      of(messages, (cost) => cost.hqWork),
      "chats",
      "agents",
    ),
    ...row(
      "  written",
      "kB",
      of(messages, (cost) => cost.written),
      "chats",
      "agents",
    ),
    ...row('A key in "Browse conversations"', "ms", keys, "chats"),
    ...row('Opening "Needs you": requests', "", inbox, "questions"),
    ...row(
      "A minute at rest: requests",
      "",
      of(shown, (cost) => cost.requests),
      "chats",
      "agents",
    ),
    ...row(
      "  the main process's work",
      "ms",
      of(shown, (cost) => cost.work),
      "chats",
      "agents",
    ),
    ...KINDS.slice(0, 3).map((kind): [string, string, string] => [
      `  requests while hidden, ${WITH[kind]}`,
      `${(hidden[kind].requests / shown[kind].requests).toFixed(2)} x shown`,
      "0.10 x shown",
    ]),
    ["One short message in an open chat: requests", `${messages.few.requests}`, "8"] as const,
  ];
  report(rows);
});

const WITH = {
  few: "50 chats and 5 agents",
  chats: "5,000 chats",
  agents: "100 agents",
  questions: "1,000 questions",
};

async function each<Result>(get: (kind: Kind) => Promise<Result>): Promise<Record<Kind, Result>> {
  const results: [Kind, Result][] = [];
  for (const kind of KINDS) results.push([kind, await get(kind)]);
  return Object.fromEntries(results) as Record<Kind, Result>;
}

/** One whose application has listed every chat, and whose HQ runs. */
async function installation(content: Omit<SeedOptions, "dataDir">): Promise<AppHome> {
  const first = await startApp({ settings: AFTER_SETUP });
  await mainButton(first.page, /^Robin/).waitFor();
  await first.end();
  await endHqs(first.home.data);
  const [database = ""] = globSync(join(first.home.data, "orvanta/*/hq.db"));
  // A process that ends lets go of its files last.
  await vi.waitFor(() => seedFolder({ dataDir: dirname(database), ...content }));

  const { home, api, page, end } = await startApp({ home: first.home });
  await mainButton(page, /^Robin/)
    .first()
    .waitFor();
  let cursor: string | null | undefined;
  while (cursor !== null) cursor = (await api.chatListConversations(cursor)).nextCursor;
  // What it heard is written now and then.
  await sleep(5000);
  await end();
  return home;
}

async function requestsOfStart(home: AppHome): Promise<number> {
  const before = requestsOf(home);
  const { page, end } = await startApp({ home });
  await mainButton(page, /^Robin/)
    .first()
    .waitFor();
  await quiet(home);
  const requests = requestsOf(home) - before;
  await end();
  return requests;
}

/** Besides what the application asks all the time to see whether its HQ is well. */
function requestsOf({ data }: AppHome): number {
  const polls = hqRequests(data, "GET /runtime/mcp/servers").length;
  // Each of them follows a "GET /health".
  return hqRequests(data, /^[A-Z]+ \//).length - 2 * polls;
}

/** Nothing more has been asked for some seconds. */
async function quiet(home: AppHome): Promise<void> {
  for (let last = -1, now = requestsOf(home); now !== last; now = requestsOf(home)) {
    last = now;
    await sleep(4000);
  }
}

/** Of the median message, in the chat that was used last. */
async function costOfMessage(app: RunningApp) {
  const { page, home } = app;
  playTrial(home.data, { speed: 20 });
  await page.getByRole("main").getByRole("button", { name: / ago$/ }).first().click();
  await messageBox(app).waitFor();
  await quiet(home);

  const { pid } = await app.control.mainProcess();
  const [hq = 0] = runningHqs(home.data);
  const requests: number[] = [];
  const began = { work: processorSecondsOf(hq), written: writtenBy(pid) + writtenBy(hq) };
  for (let sent = 0; sent < MESSAGES; sent += 1) {
    const before = requestsOf(home);
    await send(app, "Hello");
    await page.getByRole("button", { name: "Cancel response" }).waitFor();
    await endOfReply(app);
    await quiet(home);
    requests.push(requestsOf(home) - before);
  }
  return {
    requests: median(requests),
    hqWork: ((processorSecondsOf(hq) - began.work) * 1000) / MESSAGES,
    written: (writtenBy(pid) + writtenBy(hq) - began.written) / 1000 / MESSAGES,
  };
}

const writtenBy = (pid: number): number =>
  Number(/^write_bytes: (\d+)/m.exec(readFileSync(`/proc/${pid}/io`, "utf8"))?.[1]);

/** Milliseconds until the list has followed a key, with every chat loaded. */
async function timeOfKey({ page }: RunningApp): Promise<number> {
  await button(page, "Browse conversations").click();
  const more = button(page, "Load more conversations");
  while (await more.count()) await more.click({ timeout: 1000 }).catch(() => {});
  const times = await page.getByRole("combobox").evaluate(async (field: HTMLInputElement) => {
    const times: number[] = [];
    field.focus();
    for (const key of "the total of march") {
      const pressed = performance.now();
      document.execCommand("insertText", false, key);
      await new Promise(requestAnimationFrame);
      await new Promise((resolve) => setTimeout(resolve));
      times.push(performance.now() - pressed);
    }
    return times;
  });
  await page.keyboard.press("Escape");
  return median(times);
}

/** With the sockets that it opens. */
async function requestsOfInbox({ page, home }: RunningApp): Promise<number> {
  const count = () => requestsOf(home) + hqFrames(home.data, "hello").length;
  const before = count();
  await page.evaluate(() => location.assign("#/needs-you"));
  await page.getByRole("main").getByText("How long may it be?").first().waitFor();
  await quiet(home);
  await page.evaluate(() => location.assign("#/chat"));
  return count() - before;
}

/** What a minute costs in which nobody does anything. */
async function restOfAll(apps: Record<Kind, RunningApp>) {
  const read = () =>
    each(async (kind) => {
      const { home, control } = apps[kind];
      const { pid } = await control.mainProcess();
      const requests = hqRequests(home.data, /^[A-Z]+ \//).length;
      return { requests, work: processorSecondsOf(pid) * 1000 };
    });
  await sleep(10_000);
  const before = await read();
  await sleep(REST_SECONDS * 1000);
  const after = await read();
  return each(async (kind) => ({
    requests: after[kind].requests - before[kind].requests,
    work: after[kind].work - before[kind].work,
  }));
}

/** Playwright keeps every page awake, so it has to leave. */
async function hide({ page, control }: RunningApp): Promise<void> {
  await page.context().browser()?.close();
  await control.minimizeWindow();
}
