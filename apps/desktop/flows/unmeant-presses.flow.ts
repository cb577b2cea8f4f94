import { setTimeout as sleep } from "node:timers/promises";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { HeldAction } from "../src/shared/connected-accounts.ts";
import type { RunningApp } from "./support/app.ts";
import { endOfReply, newChat, openChat, send } from "./support/chat.ts";
import { button, mainButton } from "./support/controls.ts";
import { NOTICED_MS, pressAt, type Spot, seenSpotOf, slip, spotOf } from "./support/hand.ts";
import { playTrial } from "./support/hq-trial.ts";
import { atRest } from "./support/inspection.ts";
import { giveWork } from "./support/office.ts";
import { PACE_MS } from "./support/presses.ts";
import { openSettings } from "./support/settings.ts";

const mails = async ({ api }: RunningApp): Promise<HeldAction[]> =>
  ((await api.connectedAccountsGet())?.actions ?? []).toSorted((a, b) =>
    a.createdAt < b.createdAt ? -1 : 1,
  );

/** As on a phone. */
const deny = ({ api }: RunningApp, { id }: HeldAction) =>
  api.connectedAccountsCommand({
    requestId: crypto.randomUUID(),
    operation: { type: "deny_action", actionId: id },
  });

test.each<[place: string, isNewestFirst: boolean, open: (app: RunningApp) => Promise<unknown>]>([
  ["Needs you", false, ({ page }) => button(page, /^Needs you, /).click()],
  ["Connectors", true, ({ page }) => openSettings(page, "Connectors (MCP)")],
  ["the chat", false, async () => {}],
])("in %s only the mail that was meant goes out", async (_, isNewestFirst, open) => {
  const app = await openChat(50);
  const { page, home } = app;
  for (let count = 0; count < 5; count += 1) {
    await send(app, "/held-send");
    await endOfReply(app);
  }
  await open(app);
  const yes = mainButton(page, "Send: Send an email to Ada");
  const no = mainButton(page, "Don't send: Send an email to Ada");
  await expect.poll(() => yes.count()).toBe(5);
  await expect.poll(() => yes.last().isEnabled()).toBe(true);
  const held = await mails(app);
  const [above, aim] = isNewestFirst ? held.toReversed() : held;
  if (!above || !aim) return expect.unreachable();
  const states = async () =>
    Object.fromEntries((await mails(app)).map(({ id, status }) => [id, status]));
  const expected = await states();

  // The hand is on its way when the mail above is answered on a phone.
  await yes.nth(1).scrollIntoViewIfNeeded();
  await atRest(page);
  const spot = await spotOf(yes.nth(1));
  await page.mouse.move(spot[0] + 100, spot[1] - 30, { steps: 3 });
  await deny(app, above);
  await page.getByRole("main").getByText("You said no").first().waitFor();
  await sleep(80);
  await pressAt(page, spot);
  Object.assign(expected, { [above.id]: "denied", [aim.id]: "sent" });
  await expect.poll(states).toEqual(expected);

  // A "no" with the mouse, and with the keyboard while its answer gets lost.
  const pending = async () => (await mails(app)).filter(({ status }) => status === "pending");
  for (const answer of [
    () => no.first().click(),
    async () => {
      playTrial(home.data, {
        speed: 50,
        http: [{ route: "POST /accounts/commands", loseAnswer: true, times: 1 }],
      });
      await no.first().press("Enter");
      await slip(page, "Enter", "Space");
    },
  ]) {
    const before = (await pending()).length;
    await answer();
    await expect.poll(async () => (await pending()).length).toBe(before - 1);
    const after = await states();
    for (const key of ["Space", "Enter", "Space"]) {
      await slip(page, key);
      await sleep(PACE_MS);
    }
    expect(await states()).toEqual(after);
  }
  expect(Object.values(await states()).filter((status) => status === "sent")).toHaveLength(1);

  // The last one runs out under the keyboard.
  await yes.first().focus();
  const isAsking = async () => {
    // The page sets itself by the HQ's clock whenever it hears from there. Playwright's own clock would
    // stay for the tests that share the page, and tell them false times of presses.
    await page.evaluate(() => {
      const before = Date.now;
      Date.now = () => before() + 3_600_000;
    });
    return (await yes.count()) > 0;
  };
  await expect.poll(isAsking, { interval: 1500 }).toBe(false);
  await slip(page, "Enter", "Space");
  expect(Object.values(await states()).filter((status) => status === "sent")).toHaveLength(1);
});

test("a mail that comes up under the resting pointer isn't sent by the next click", async () => {
  const app = await openChat(50);
  const { page } = app;
  const yes = mainButton(page, "Send: Send an email to Ada");
  await send(app, "/held-send");
  await endOfReply(app);
  await expect.poll(() => yes.isEnabled()).toBe(true);
  const [x, y] = await spotOf(yes);
  // Its row in the sidebar pushes down those below, where a click would do nothing for a moment.
  await button(page, /^Needs you/).waitFor();

  await newChat(app);
  await page.mouse.move(x, y, { steps: 3 });
  await send(app, "/held-send");
  await page.waitForFunction(
    (point) => document.elementFromPoint(...point)?.matches("button[aria-label^=Send]:enabled"),
    [x, y] as const,
  );
  const press = async () => {
    await page.mouse.down();
    await page.mouse.up();
  };
  await press();
  await endOfReply(app);
  await sleep(NOTICED_MS);
  expect((await mails(app)).map(({ status }) => status)).toEqual(["pending", "pending"]);
  await press();
  await expect.poll(async () => (await mails(app))[1]?.status).toBe("sent");
});

test("a mail that a chat brings to the place of another isn't sent by a hand on its way", async () => {
  const app = await openChat(50);
  const { page } = app;
  const yes = mainButton(page, "Send: Send an email to Ada");
  for (let count = 1; count <= 4; count += 1) {
    await send(app, "/held-send");
    await endOfReply(app);
    await expect.poll(() => yes.count()).toBe(count);
  }
  await sleep(2 * NOTICED_MS);
  const spot = await spotOf(yes.last());
  await page.mouse.move(...spot);
  await send(app, "/held-send");
  await pressWhatComes(page, spot);
  await endOfReply(app);
  await sleep(NOTICED_MS);
  expect(new Set((await mails(app)).map(({ status }) => status))).toEqual(new Set(["pending"]));
});

test("a mail that comes in above isn't sent in place of the one below, to which the hand is on its way", async () => {
  const app = await openChat(50);
  const { page, api } = app;
  for (let count = 0; count < 3; count += 1) {
    await send(app, "/held-send");
    await endOfReply(app);
  }
  await openSettings(page, "Connectors (MCP)");
  // Where the list is scrolled, the browser keeps it in its place.
  await page.setViewportSize({ width: 1400, height: 2400 });
  const yes = mainButton(page, "Send: Send an email to Ada");
  await expect.poll(() => yes.count()).toBe(3);
  await expect.poll(() => yes.last().isEnabled()).toBe(true);
  const spot = await seenSpotOf(yes.nth(1));
  await page.mouse.move(0, 0);

  const [robin] = await api.agentsList();
  await Promise.all([pressWhatComes(page, spot), giveWork(app, robin?.id ?? "", "/held-send")]);
  await sleep(NOTICED_MS);
  expect((await mails(app)).map(({ status }) => status)).toEqual(Array(4).fill("pending"));
});

test("what stands at the end of a long reply is meant while the rest of it is still being drawn", async () => {
  const app = await openChat(50);
  const { page, home } = app;
  const steps = Array.from({ length: 400 }, (_, at) => [
    { event: { type: "text_delta", text: `Now part ${at}.` } },
    { event: { type: "tool_use_start", id: `${at}`, name: "bash", input: { command: "ls" } } },
  ]);
  const ask = { question: "Ready?", options: ["Go on"] };
  playTrial(home.data, {
    speed: 1,
    scenarios: { long: [...steps.flat(), { ask }, { say: "Gone on." }] },
  });
  await send(app, "long");
  const answer = mainButton(page, "Go on");
  const spot = await seenSpotOf(answer);
  await newChat(app);

  await page.getByRole("tab", { name: "Long" }).click();
  await answer.waitFor();
  // Longer than what was pressed before could excuse.
  await sleep(NOTICED_MS);
  await pressAt(page, spot);
  await page.getByText("Gone on.").waitFor();
  await endOfReply(app);
});

/**
 * Presses there as soon as another mail's button has come there. In the page itself: a hand takes less
 * time than the way there.
 */
const pressWhatComes = (page: Page, spot: Spot) =>
  page.evaluate(
    ([x, y]) =>
      new Promise<void>((resolve) => {
        const aim = document.elementFromPoint(x, y)?.closest("button");
        const press = () => {
          const now = document.elementFromPoint(x, y)?.closest("button");
          if (!now?.matches("[aria-label^=Send]:enabled") || now === aim) {
            requestAnimationFrame(press);
            return;
          }
          const [clientX, clientY] = [Math.floor(x), Math.floor(y)];
          const at = { clientX, clientY, bubbles: true, cancelable: true, detail: 1 };
          // Nobody presses what hasn't been drawn yet. The frame is drawn before the next task runs.
          setTimeout(() => {
            // Before a press the browser tells what lies under the pointer by now.
            now.dispatchEvent(new MouseEvent("mouseover", at));
            now.dispatchEvent(new PointerEvent("pointerdown", at));
            now.dispatchEvent(new MouseEvent("click", at));
            resolve();
          });
        };
        press();
      }),
    spot,
  );
