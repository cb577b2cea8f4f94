import { expect, test } from "vitest";
import { focusReaches } from "./support/controls.ts";
import { playTrial } from "./support/hq-trial.ts";
import { character, giveWork, hireUpTo, openOffice, openWithRobin } from "./support/office.ts";
import { sidebar } from "./support/work.ts";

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

  playTrial(home.data, { http: [{ route: "GET /conversations", delayMs: 3000 }] });
  await page.evaluate(() => location.assign("#/office"));
  await page.reload();
  await page.getByRole("status", { name: "Loading office" }).waitFor();
  expect(await page.getByText("HQ unreachable").count()).toBe(0);
  await character(app, /^Bruno, Needs you/).waitFor();
});
