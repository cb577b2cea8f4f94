import { expect, test } from "vitest";
import type { Step } from "../../hq/src/agent/steps.ts";
import type { RunningApp } from "./support/app.ts";
import { conversation, send } from "./support/chat.ts";
import { focusReaches } from "./support/controls.ts";
import { playTrial } from "./support/hq-trial.ts";
import {
  character,
  giveWork,
  hireUpTo,
  officeFloor,
  openOffice,
  openWithRobin,
} from "./support/office.ts";
import { sidebar } from "./support/work.ts";

/** It reads until the step is stopped. */
const READ: Step[] = [
  { tool: { name: "read_file", input: { path: "notes.md" }, result: "", seconds: 600 } },
  { say: "The notes are in order." },
];

const roster = ({ page }: RunningApp) => page.getByRole("list", { name: "Roster" });
const focused = ({ page }: RunningApp) => page.evaluate(() => document.activeElement?.ariaLabel);

test("the office shows who works, asks and is done, to the eye and to the keyboard", async () => {
  const app = await openWithRobin();
  const { page, api } = app;
  const bubbles = page.locator("[data-bubble]");
  playTrial(app.home.data, { speed: 5, scenarios: { "Read the notes": READ } });
  const [, ada = "", bruno = ""] = await hireUpTo(app, 5);
  await openOffice(app);

  const { chat, runId } = await giveWork(app, ada, "Read the notes");
  await character(app, "Ada, Running read_file, notes.md").waitFor();
  await page.getByText("5 agents · 1 working", { exact: true }).waitFor();

  await giveWork(app, bruno, "/question");
  await bubbles.getByText("Bruno has 2 questions for you").waitFor();
  await page.locator("[aria-live]", { hasText: "Bruno needs you: question" }).waitFor();

  await api.chatCancelStep(chat, runId);
  await character(app, "Ada, Finished").waitFor();

  // The floor and the roster are one stop of the Tab key each.
  await character(app, "Robin, Idle").focus();
  await page.keyboard.press("ArrowRight");
  expect(await focused(app)).toBe("Ada, Finished");
  await bubbles.getByText("Finished").waitFor();
  await page.keyboard.press("End");
  await page.keyboard.press("ArrowDown");
  expect(await focused(app)).toBe("Dario, Idle");
  await page.keyboard.press("Tab");
  expect(await focused(app)).toBe("Bruno, Needs you: question");
  await page.keyboard.press("ArrowRight");
  await page.keyboard.press("Enter");
  await officeFloor(app).locator(":focus[aria-label='Robin, Idle']").waitFor();

  await character(app, "Ada, Finished").click();
  await conversation(app).getByText("The notes are in order.").waitFor();
  // The office has let go of the chat without taking the chat's own link along.
  await send(app, "/stream 5");
  await expect
    .poll(() =>
      conversation(app)
        .getByText(/^\S+ in · \S+ out$/)
        .count(),
    )
    .toBe(2);
  await openOffice(app);
  await character(app, "Ada, Idle").waitFor();

  playTrial(app.home.data, { http: [{ route: "GET /health", status: 503 }] });
  await page.getByText("HQ unreachable. States return when it answers.").waitFor();
  await roster(app).getByRole("button", { name: "Bruno, HQ offline" }).waitFor();
  playTrial(app.home.data, {});
  await roster(app).getByRole("button", { name: "Bruno, Needs you: question" }).waitFor();
});

test("an idle agent walks off, and is back at its desk when work comes", async () => {
  const app = await openWithRobin();
  const { page } = app;
  playTrial(app.home.data, { scenarios: { "Read the notes": READ } });
  // Among so many, one gets up within seconds.
  await hireUpTo(app, 30);
  // The banner of a starting HQ resizes the room when it goes, which sends everyone home.
  await expect.poll(() => app.api.gatewayGetStatus()).toBe("healthy");
  await openOffice(app);

  const walker = officeFloor(app).locator("[data-activity=walking]").first();
  const agentId = (await walker.getAttribute("data-agent-id")) ?? "";
  const figure = officeFloor(app).locator(`[data-agent-id="${agentId}"]`);
  // Down from its desk, then along the aisle: whichever leg it is on.
  const place = () => figure.boundingBox();
  const start = await place();
  await expect.poll(place).not.toEqual(start);

  await giveWork(app, agentId, "Read the notes");
  await figure.and(page.locator("[data-activity=at_desk][aria-label*=Running]")).waitFor();
  expect((await place())?.y).toBeLessThanOrEqual(start?.y ?? 0);

  await officeFloor(app).locator("[data-activity=walking]").first().waitFor();
  const animations = () =>
    officeFloor(app).evaluate((floor) => floor.getAnimations({ subtree: true }).length);
  expect(await animations()).toBeGreaterThan(0);
  await page.emulateMedia({ reducedMotion: "reduce" });
  await expect.poll(animations).toBe(0);
  await expect.poll(() => officeFloor(app).locator("[data-activity=at_desk]").count()).toBe(30);
});

test("a bubble begins with the first words, also where they are read from the right", async () => {
  const app = await openWithRobin();
  const { page, api } = app;
  const model = (await api.agentsList())[0]?.config?.model ?? "";
  const name = "העוזרת הוותיקה של צוות המחקר והפיתוח בירושלים";
  const { id } = await api.agentsCreate({ name, model, systemPrompt: "Help.", tools: [] });
  await openOffice(app);
  await giveWork(app, id, "/question");
  const isFirstLetterShown = (line: Element) => {
    const letter = document.createRange();
    letter.setStart(line.firstChild as Node, 0);
    letter.setEnd(line.firstChild as Node, 1);
    const { left, right } = letter.getBoundingClientRect();
    const paper = line.closest("[data-bubble]")?.firstElementChild?.getBoundingClientRect();
    return !!paper && left > paper.left && right < paper.right;
  };
  const line = page.locator("[data-bubble]").getByText(name);
  expect(await line.evaluate(isFirstLetterShown)).toBe(true);
});

test("the crew fills the office with work, questions and results", async () => {
  const app = await openWithRobin();
  playTrial(app.home.data, { speed: 4 });
  const [robin = ""] = await hireUpTo(app, 1);
  await openOffice(app);
  await giveWork(app, robin, "/crewlet");
  await character(app, /^Otto, Running bash/).waitFor();
  await character(app, /^Pablo, Needs you/).waitFor();
  await character(app, "Mira, Finished").waitFor();
});

test("the office says how a run ended that nobody saw, and what it can't know", async () => {
  const app = await openWithRobin();
  const { page, home } = app;
  const [, ada = "", bruno = "", cleo = ""] = await hireUpTo(app, 4);
  await openOffice(app);
  await character(app, "Ada, Idle").waitFor();

  // A refused key ends a run before any list has shown it.
  await giveWork(app, ada, "/no-key");
  await character(app, "Ada, Failed").waitFor();

  playTrial(home.data, { speed: 50, http: [{ route: "GET /needs-you", status: 500 }] });
  await giveWork(app, bruno, "/question");
  await page.getByRole("alert").getByText("Could not load who needs you.").waitFor();
  await character(app, "Cleo, Unknown").waitFor();
  await sidebar(app).getByRole("button", { name: "Needs you, could not be read" }).waitFor();
  playTrial(home.data, { speed: 50 });
  await character(app, "Bruno, Needs you: question, Bruno has 2 questions for you").waitFor({
    timeout: 8000,
  });
  await character(app, "Cleo, Idle").waitFor();
  expect(await page.getByRole("alert").count()).toBe(0);

  await giveWork(app, cleo, "/limit");
  await character(app, /^Cleo, Needs you: limit/).click();
  const inbox = page.getByRole("list", { name: "Needs you" });
  await focusReaches(inbox.getByRole("listitem", { name: /daily limit|Raise it/ }));

  playTrial(home.data, { http: [{ route: "GET /conversations", hold: true }] });
  await page.evaluate(() => location.assign("#/office"));
  await page.reload();
  await page.getByRole("status", { name: "Loading office" }).waitFor();
  expect(await page.getByText("HQ unreachable").count()).toBe(0);
  playTrial(home.data, {});
  await character(app, /^Bruno, Needs you/).waitFor();
});
