import { globSync, readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { test, vi } from "vitest";
import { type SeedOptions, seedFolder } from "../../hq/src/seed/seed-folder.ts";
import { AFTER_SETUP, type AppHome, type RunningApp, startApp } from "./support/app.ts";
import { report } from "./support/bench-report.ts";
import { conversation, endOfReply, messageBox, send } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { endHqs, runningHqs } from "./support/hq-processes.ts";
import { hqFrames, hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { processorSecondsOf } from "./support/processor-time.ts";
import { median, timeOfStart } from "./support/start-time.ts";

const GOAL = 1.25;
const STARTS = 5;
const MESSAGES = 10;
const REST_SECONDS = 60;

const FEW = { agents: 5, conversations: 50, messages: 200, questions: 10 };
const INSTALLATIONS = {
  few: FEW,
  chats: { ...FEW, conversations: 5000, messages: 20_000 },
  agents: { ...FEW, agents: 100 },
  questions: { ...FEW, conversations: 1000, messages: 4000, questions: 1000 },
};
type Kind = keyof typeof INSTALLATIONS;
type Row = [what: string, measured: string, goal: string];

const WITH: Readonly<Record<Kind, string>> = {
  few: "50 chats and 5 agents",
  chats: "5,000 chats",
  agents: "100 agents",
  questions: "1,000 questions",
};

/** All that was ever gathered lies idle here, so none of it may cost anything. */
test("what grows with the years", { timeout: 30 * 60_000 }, async () => {
  const grown: readonly Kind[] = ["few", "chats", "agents"];
  const homes = await each([...grown, "questions"], (kind) => installation(INSTALLATIONS[kind]));

  const times = await each(grown, async (): Promise<number[]> => []);
  // In turns, so that all meet the same computer.
  for (let round = 0; round < STARTS; round += 1) {
    for (const kind of grown) times.get(kind)?.push(await timeOfStart({ home: of(homes, kind) }));
  }
  report(ratios("A start", "ms", await each(grown, async (kind) => median(of(times, kind)))));

  const starts = await each([...grown, "questions"], (kind) => start(of(homes, kind)));
  const apps = await each([...grown, "questions"], async (kind) => of(starts, kind).app);
  const requests = await each(grown, async (kind) => of(starts, kind).requests);
  report(ratios("  its requests", "", requests));

  const messages = await each(grown, (kind) => costOfMessage(of(apps, kind)));
  const part = (name: "requests" | "hqWork" | "written") =>
    each(grown, async (kind) => of(messages, kind)[name]);
  report([
    ["A short message in an open chat: requests", `${of(messages, "few").requests}`, "8"],
    ...ratios("  requests", "", await part("requests")),
    ...ratios("  the HQ's work", "ms", await part("hqWork")),
    ...ratios("  written", "kB", await part("written")),
  ]);

  const keys = await each(["few", "chats"], (kind) => timeOfKey(of(apps, kind)));
  report(ratios('A key in "Browse conversations"', "ms", keys));
  const inbox = await each(["few", "questions"], (kind) => requestsOfInbox(of(apps, kind)));
  report(ratios('Opening "Needs you": requests', "", inbox));

  const shown = await minuteAtRest(grown, apps);
  for (const kind of grown) await hide(of(apps, kind));
  const hidden = await minuteAtRest(grown, apps);
  report([
    ...ratios("A minute at rest: requests", "", shown.requests),
    ...ratios("  the main process's work", "ms", shown.work),
    ...grown.map((kind): Row => {
      const share = of(hidden.requests, kind) / of(shown.requests, kind);
      return [`  hidden, ${WITH[kind]}: requests`, `${share.toFixed(2)} x shown`, "0.10 x"];
    }),
  ]);
});

async function each<Result>(
  kinds: readonly Kind[],
  get: (kind: Kind) => Promise<Result>,
): Promise<ReadonlyMap<Kind, Result>> {
  const results = new Map<Kind, Result>();
  for (const kind of kinds) results.set(kind, await get(kind));
  return results;
}

function of<Result>(results: ReadonlyMap<Kind, Result>, kind: Kind): Result {
  const result = results.get(kind);
  if (result === undefined) throw new Error(`Nothing was measured with ${WITH[kind]}`);
  return result;
}

/** Each cost beside that of the small installation. */
const ratios = (what: string, unit: string, costs: ReadonlyMap<Kind, number>): Row[] =>
  [...costs].slice(1).map(([kind, cost]) => {
    const least = of(costs, "few");
    const digits = (value: number) => `${Number(value.toPrecision(2))}`;
    return [
      `${what}, ${WITH[kind]}`,
      `${(cost / least).toFixed(2)} x (${digits(least)} to ${digits(cost)}${unit && ` ${unit}`})`,
      `${GOAL} x`,
    ];
  });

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

async function start(home: AppHome) {
  const before = requestsOf(home);
  const app = await startApp({ home });
  await mainButton(app.page, /^Robin/)
    .first()
    .waitFor();
  await quiet(home);
  return { app, requests: requestsOf(home) - before };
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

/** Of a message in the chat that was used last. */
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
    await send(app, `Hello ${sent}`);
    await conversation(app).getByText(`You wrote: “Hello ${sent}”.`).waitFor();
    await endOfReply(app);
    // Until all has been read again that a reply may have changed.
    await sleep(3000);
    requests.push(requestsOf(home) - before);
  }
  return {
    // Into the others fell some of what is asked at rest, too.
    requests: Math.min(...requests),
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
  await sleep(3000);
  const requests = count() - before;
  await page.evaluate(() => location.assign("#/chat"));
  return requests;
}

/** What a minute costs in which nobody does anything. */
async function minuteAtRest(kinds: readonly Kind[], apps: ReadonlyMap<Kind, RunningApp>) {
  const read = async () => ({
    requests: await each(kinds, async (kind) => {
      return hqRequests(of(apps, kind).home.data, /^[A-Z]+ \//).length;
    }),
    work: await each(kinds, async (kind) => {
      const { pid } = await of(apps, kind).control.mainProcess();
      return processorSecondsOf(pid) * 1000;
    }),
  });
  await sleep(10_000);
  const before = await read();
  await sleep(REST_SECONDS * 1000);
  const after = await read();
  const spent = (name: "requests" | "work") =>
    each(kinds, async (kind) => of(after[name], kind) - of(before[name], kind));
  return { requests: await spent("requests"), work: await spent("work") };
}

/** Playwright keeps every page awake, so it has to leave. */
async function hide({ page, control }: RunningApp): Promise<void> {
  await page.context().browser()?.close();
  await control.minimizeWindow();
}
