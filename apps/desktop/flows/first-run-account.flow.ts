import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startAppProcess } from "./support/app.ts";
import { signUp } from "./support/first-run.ts";
import { reloaded, shared, startWithCloud } from "./support/shared.ts";

const openSignIn = shared(() => startWithCloud({}), reloaded);

const openCodeScreen = async () => {
  const { cloud, page } = await openSignIn();
  await page.getByLabel("Email address").fill("ada@example.test");
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Check your email" }).waitFor();
  return { cloud, page };
};

const digits = (page: Page) =>
  page
    .getByLabel(/^Digit/)
    .evaluateAll((fields) => fields.map((field) => (field as HTMLInputElement).value).join(""));

test("a wrong code can be tried again, and a pasted one submits itself", async () => {
  const { cloud, page } = await openCodeScreen();
  // As a Japanese input method types it.
  const keyboard = await page.context().newCDPSession(page);
  const wide = { text: "００００００", selectionStart: 6, selectionEnd: 6 };
  await keyboard.send("Input.imeSetComposition", wide);
  await keyboard.send("Input.insertText", wide);
  const failure = page.getByRole("alert");
  await failure.waitFor();
  expect(await failure.textContent()).toBe(
    "That code is not right. Check your email and try again.",
  );
  expect(await digits(page)).toBe("");
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe("Digit 1");

  await page.evaluate(
    async (code) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text", code);
      const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(paste);
    },
    await cloud.mailedCode(),
  );
  await page.getByRole("heading", { name: "Create a password" }).waitFor();
});

test("a silent service is named after 20 seconds, and the code can still be entered", async () => {
  const { cloud, page } = await openCodeScreen();
  await cloud.operate("PATCH", "/switches", { accountServiceSilent: true });
  await page.keyboard.type("000000");
  const failure = page.getByRole("alert");
  await failure.waitFor({ timeout: 25_000 });
  expect(await failure.textContent()).toContain(
    "orvanta did not get an answer from the sign-in service.",
  );

  await cloud.operate("PATCH", "/switches", { accountServiceSilent: false });
  await page.keyboard.type(await cloud.mailedCode());
  await page.getByRole("heading", { name: "Create a password" }).waitFor();
});

test("Google signs in through the browser, which starts orvanta once more", async () => {
  const { cloud, page, control, home } = await openSignIn();
  await page.getByRole("button", { name: "Continue with Google" }).click();
  await expect.poll(() => control.opened()).toHaveLength(1);
  await page.getByRole("button", { name: "Open the browser again" }).click();
  await expect.poll(() => control.opened()).toHaveLength(2);
  const [opened, again] = await control.opened();
  expect(again).toEqual(opened);
  const body = new URLSearchParams({ email: "ada@example.test" });
  const answer = await fetch(opened?.target ?? "", { method: "POST", body, redirect: "manual" });
  const returned = answer.headers.get("location") ?? "";
  expect(returned).toMatch(/^orvanta:\/\/renderer\//);

  const second = await startAppProcess({ home, env: cloud.applicationEnv, args: [returned] });
  expect(await second.exited).toBe(0);
  await page.getByText("You still sign in with Google.").waitFor();
  expect(await control.opened()).toHaveLength(2);
});

test("why an answer was refused can be read in a zoomed window too", async () => {
  const { cloud, page } = await openCodeScreen();
  await page.setViewportSize({ width: 600, height: 400 });
  const refusal = page.getByRole("alert");
  const isInSight = () =>
    refusal.evaluate((element) => {
      const { x, y, width, height } = element.getBoundingClientRect();
      return element.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });

  await page.keyboard.type("000000");
  await refusal.getByText("That code is not right.").waitFor();
  await expect.poll(isInSight).toBe(true);

  await page.keyboard.type(await cloud.mailedCode());
  await page.getByRole("heading", { name: "Create a password" }).waitFor();
  await page.keyboard.type("short");
  await page.keyboard.press("Enter");
  await refusal.getByText("This password is too short.").waitFor();
  await expect.poll(isInSight).toBe(true);
});

test("a sign-up that ended before its organisation was made goes on when orvanta is opened again", async () => {
  const { cloud, page } = await openSignIn();
  const organizations = /\/v1\/organizations/;
  await page.route(organizations, (route) => route.abort());
  await signUp(page, cloud);
  await page.getByRole("heading", { name: "Sign-in did not finish" }).waitFor();

  await page.unroute(organizations);
  await page.reload();
  await page.getByRole("heading", { name: "Your HQ is ready" }).waitFor({ timeout: 40_000 });
});
