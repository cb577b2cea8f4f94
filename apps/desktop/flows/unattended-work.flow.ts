import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import { conversation, endOfReply, openChat, send } from "./support/chat.ts";
import { button, card, focusReaches, mainButton } from "./support/controls.ts";
import { endHqs } from "./support/hq-processes.ts";
import { hqRequests } from "./support/hq-requests.ts";
import { playTrial } from "./support/hq-trial.ts";
import { openWorkTab, refusal, sidebar } from "./support/work.ts";

const HOUR_MS = 3_600_000;

test("a routine is made, renamed, paused, run and deleted, and nothing typed is lost", async () => {
  const app = await openChat();
  const { page, home } = app;
  await send(app, "/wake 1800");
  await conversation(app).getByText("come back when").waitFor();
  await openWorkTab(app);
  const routines = page.getByRole("region", { name: /^Routines/ });
  const choose = async (title: string, entry: string) => {
    await button(routines, `More for ${title}`).click();
    await page.getByRole("menuitem", { name: entry }).click();
  };

  await button(routines, "New routine").click();
  await page.keyboard.type("Brief");
  await page.keyboard.press("Enter");
  await routines.getByRole("alert").getByText("Enter the instructions.").waitFor();
  await focusReaches(routines.getByLabel("Instructions"));
  await routines.getByLabel("Instructions").fill("Sum up the news.");
  playTrial(home.data, { http: [refusal("POST /agents/*/routines", "Too many routines.")] });
  await button(routines, "Create routine").click();
  await routines.getByRole("alert").getByText("Too many routines.").waitFor();
  playTrial(home.data, { speed: 20 });
  await button(routines, "Create routine").click();
  await routines
    .getByText("Every day at 08:00 · main chat · only when there is an update")
    .waitFor();
  await sidebar(app).getByText("Next routine 08:00").waitFor();

  await choose("Brief", "Edit");
  await focusReaches(routines.getByLabel("Name"));
  await routines.getByLabel("Name").fill("News");
  await page.keyboard.press("Enter");
  const toggle = routines.getByRole("switch", { name: "News" });
  await toggle.click();
  await routines.getByRole("heading", { name: "Routines 0 active · 1 paused" }).waitFor();
  await focusReaches(toggle);
  expect(hqRequests(home.data, /^PATCH \/routines/).map(({ body }) => body)).toEqual([
    { title: "News" },
    { state: "paused" },
  ]);

  await choose("News", "Run now");
  await routines.getByText(/^Last: .* taken care of it/).waitFor();
  await card(page, "Today").getByText("USD 0.04 of 5.00").waitFor();
  await choose("News", "Delete");
  await button(routines, "Keep").click();
  await choose("News", "Delete");
  playTrial(home.data, { http: [refusal("DELETE /routines/*", "It runs.")] });
  await button(routines, "Delete").click();
  await routines.getByRole("alert").getByText("It runs.").waitFor();
  await focusReaches(button(routines, "More for News"));
  playTrial(home.data, { speed: 20 });
  await choose("News", "Delete");
  await button(routines, "Delete").click();
  await routines.getByText("No routines.").waitFor();
  expect(hqRequests(home.data, /^DELETE \/routines/)).toHaveLength(2);

  const wakeUps = card(page, "Wake-ups");
  await wakeUps.getByText(/set by Robin · in (29|30) min/).waitFor();
  await button(wakeUps, "Cancel").click();
  await wakeUps.waitFor({ state: "detached" });
});

test("a single run and a daily one begin late after a restart of the HQ, each in a chat of its own", async () => {
  const app = await openChat();
  const { page, api, home } = app;
  const [robin] = await api.agentsList();
  await api.routineCreate(robin?.id ?? "", {
    ...{ title: "Brief", instructions: "Sum up the day", notify: "always" },
    schedule: { kind: "interval", everyMinutes: 180 },
    destination: "main_chat",
  });
  await openWorkTab(app);
  const routines = page.getByRole("region", { name: /^Routines/ });
  const row = (title: string) => routines.getByRole("listitem").filter({ hasText: title });
  for (const [title, hours] of Object.entries({ First: 1, Second: 3 })) {
    const when = new Date(Date.now() + hours * HOUR_MS).toLocaleString("sv");
    await button(routines, "New routine").click();
    await routines.getByLabel("Name").fill(title);
    await routines.getByLabel("Instructions").fill(`${title} errand`);
    await routines.getByRole("radio", { name: "Once" }).click();
    await routines.getByLabel("Date", { exact: true }).fill(when.slice(0, 10));
    await routines.getByLabel("Time", { exact: true }).fill(when.slice(11, 16));
    await button(routines, "Create routine").click();
    await row(title)
      .getByText(/^Next /)
      .waitFor();
  }

  playTrial(home.data, { speed: 20, clockAheadMs: HOUR_MS });
  await row("First").getByText("taken care of it: “First errand”.").waitFor();
  await row("First").getByText("ended").waitFor();
  await endHqs(home.data);
  playTrial(home.data, { speed: 20, clockAheadMs: 4 * HOUR_MS });
  await row("Second").getByText("taken care of it: “Second errand”.").waitFor({ timeout: 45_000 });

  await row("Brief").getByText("taken care of it: “Sum up the day”.").waitFor();

  for (const [title, text] of [
    ["First", "First errand"],
    ["Second", "Second errand"],
    ["Brief", "Sum up the day"],
  ]) {
    await sidebar(app)
      .getByRole("button", { name: new RegExp(`^${title}`) })
      .click();
    await conversation(app).getByText(`taken care of it: “${text}”.`).waitFor();
  }
});

test("what its agent held up for a day is missed, and done when the user says so", async () => {
  const app = await openChat();
  const { page, api, home } = app;
  await send(app, "/wake 3600");
  await endOfReply(app);
  const [robin] = await api.agentsList();
  await api.routineCreate(robin?.id ?? "", {
    title: "Greet",
    instructions: "Wish a happy new year",
    schedule: { kind: "once", at: new Date(Date.now() + HOUR_MS).toISOString() },
    destination: "main_chat",
    notify: "always",
  });
  await openWorkTab(app);
  await mainButton(page, "Disable").click();
  const [routines, wakeUps] = [
    page.getByRole("region", { name: /^Routines/ }),
    card(page, "Wake-ups"),
  ];
  playTrial(home.data, { speed: 20, clockAheadMs: 2 * HOUR_MS });
  const refresh = async () => {
    await page.reload();
    await openWorkTab(app);
  };
  await expect
    .poll(async () =>
      (await api.routinesList(robin?.id ?? ""))?.items.every(({ lastRun }) => lastRun),
    )
    .toBe(true);
  await refresh();
  for (const place of [routines, wakeUps]) {
    await place.getByText("Waiting until the agent is enabled").waitFor();
  }

  playTrial(home.data, { speed: 20, clockAheadMs: 26 * HOUR_MS });
  await expect
    .poll(async () => (await api.routinesList(robin?.id ?? ""))?.items.map(({ state }) => state))
    .toEqual(["paused", "paused"]);
  await refresh();
  await mainButton(page, "Enable").click();
  await wakeUps.getByText("· agent was off").waitFor();
  await button(wakeUps, "Run now").click();
  await wakeUps.waitFor({ state: "detached" });

  await page.getByRole("button", { name: "Needs you, 1 item" }).click();
  const missed = page.getByRole("listitem", { name: "“Greet” was missed" });
  await button(missed, "Open routine").click();
  await routines.getByText("· agent was off").waitFor();
  await page.goBack();
  await button(missed, "Run now").click();
  await page.getByText("Nothing needs you now.").waitFor();
  await page.goForward();
  await routines.getByText("taken care of it: “Wish a happy new year”.").waitFor();
});

test("an errand that is put off while it waits is done once, however slow the HQ is", async () => {
  const app = await openChat();
  const { page, api, home } = app;
  const [robin] = await api.agentsList();
  const routines = page.getByRole("region", { name: /^Routines/ });
  for (const [day, delayMs] of [0, 600, 4000].entries()) {
    const [title, instructions] = [`Rent ${day}`, `Pay the rent of flat ${day}`];
    const clock = (hours: number) =>
      playTrial(home.data, {
        speed: 20,
        clockAheadMs: (day * 100 + hours) * HOUR_MS,
        http: [{ route: "* /routines/*", delayMs }],
      });
    const at = (hours: number) => new Date(Date.now() + (day * 100 + hours) * HOUR_MS);
    clock(0);
    await api.agentsDisable(robin?.id ?? "");
    await api.routineCreate(robin?.id ?? "", {
      ...{ title, instructions, destination: "main_chat", notify: "always" },
      schedule: { kind: "once", at: at(1).toISOString() },
    });
    clock(2);
    await page.reload();
    await openWorkTab(app);
    const row = routines.getByRole("listitem").filter({ hasText: title });
    await row.getByText("Waiting until the agent is enabled").waitFor();
    await button(row, `More for ${title}`).click();
    await page.getByRole("menuitem", { name: "Edit" }).click();
    await routines
      .getByLabel("Date", { exact: true })
      .fill(at(50).toLocaleString("sv").slice(0, 10));
    await button(routines, "Save routine").click();
    await row.waitFor();
    await mainButton(page, "Enable").click();
    await row.getByText(/^Next /).waitFor();
    // Long enough for the HQ to look at what is due.
    await sleep(1500);
    const runs = async () => {
      const list = (await api.routinesList(robin?.id ?? ""))?.items;
      const chat = list?.find((one) => one.title === title)?.conversationId;
      return chat ? (await api.chatGetInitialState({ id: chat, origin: "gateway" })).messages : [];
    };
    expect(await runs()).toEqual([]);

    await button(row, `More for ${title}`).click();
    await page.getByRole("menuitem", { name: "Run now" }).click();
    await row.getByText(`taken care of it: “${instructions}”.`).waitFor();
    clock(80);
    await sleep(1500);
    expect(await runs()).toHaveLength(2);
  }
});

test("a routine that has stopped leads to where it failed, and speaks of no message", async () => {
  const app = await openChat();
  const { page, api, home } = app;
  const [robin] = await api.agentsList();
  const scenarios = { "Sum up": [{ fail: { error: "No news.", retryable: false } }] };
  playTrial(home.data, { speed: 20, scenarios });
  await api.routineCreate(robin?.id ?? "", {
    ...{ title: "Brief", instructions: "Sum up", destination: "main_chat", notify: "always" },
    schedule: { kind: "interval", everyMinutes: 1440 },
  });
  for (const day of [1, 2, 3]) {
    playTrial(home.data, { speed: 20, scenarios, clockAheadMs: day * 24 * HOUR_MS });
    const failures = async () => (await api.routinesList(robin?.id ?? ""))?.items[0]?.lastRun;
    await expect
      .poll(failures)
      .toMatchObject({ status: "failed", startedAt: expect.stringContaining(dayIn(day)) });
  }
  await page.getByRole("button", { name: "Needs you, 1 item" }).click();
  const stopped = page.getByRole("listitem", { name: "“Brief” stopped after 3 failed runs" });
  await button(stopped, "Open chat").click();
  await expect.poll(() => conversation(app).getByText("This reply failed.").count()).toBe(3);
  const failures = await conversation(app).getByText("This reply failed.").allTextContents();
  expect(new Set(failures)).toEqual(new Set(["This reply failed."]));
  const runs = await conversation(app)
    .getByText(/^Routine · Brief · /)
    .allTextContents();
  expect(new Set(runs).size).toBe(3);
});

const dayIn = (days: number): string =>
  new Date(Date.now() + days * 24 * HOUR_MS).toISOString().slice(0, 10);

test("a goal waits at the daily limit until the band's way has raised it", async () => {
  const app = await openChat();
  const { page, home } = app;
  await send(app, "/limit");
  await sidebar(app).getByText("Limit reached").waitFor();
  await endOfReply(app);
  await send(app, "/goal Tidy up");
  await page.getByRole("link", { name: "Raise limit" }).click();
  const goals = card(page, "Goals");
  await goals.getByText("daily limit reached · continues at 00:00 · 0 of 3 checks").waitFor();

  const today = card(page, "Today");
  await focusReaches(today.getByLabel("Daily limit (USD)"));
  await page.keyboard.type("7.505");
  await today.getByText("Enter an amount in USD, for example 2.50").waitFor();
  await page.keyboard.press("Backspace");
  playTrial(home.data, { http: [refusal("PATCH /agents/*/autonomy", "Not today.")] });
  await page.keyboard.press("Enter");
  await today.getByRole("alert").getByText("Not today.").waitFor();
  await page.keyboard.press("Backspace");
  await expect.poll(() => today.getByRole("alert").count()).toBe(0);
  playTrial(home.data, { speed: 50 });
  await page.keyboard.press("Enter");
  await goals.getByText("Completed · 3 of 3 checks").waitFor();
  await today.getByText("USD 5.12 of 7.50").waitFor();
  expect(await page.getByRole("button", { name: /^Needs you/ }).count()).toBe(0);
});
