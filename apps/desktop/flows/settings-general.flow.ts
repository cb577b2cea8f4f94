import { expect, test } from "vitest";
import { createAccountClient } from "../../../tools/cloud/src/testing/account-client.ts";
import { createControlPlaneClient } from "../src/main/account/control-plane-client.ts";
import { AFTER_SETUP, startApp, startAppProcess } from "./support/app.ts";
import { startTestCloud } from "./support/cloud.ts";
import { card, focusReaches } from "./support/controls.ts";
import { openSettings } from "./support/settings.ts";

test("an HQ joins the account, is renamed and outlives an old one; the user signs out and in", async () => {
  const cloud = await startTestCloud();
  const account = await createAccountClient(() => cloud).signUp("ada@example.test");
  const controlPlane = createControlPlaneClient(cloud.controlPlaneUrl, async () => account.bearer);
  await controlPlane.createGateway({ gatewayId: "old-hq", publicKey: "key", displayName: "Attic" });
  await cloud.operate("POST", "/signers", { email: "ada@example.test" });
  const overview = async () => (await cloud.operate("GET", "")).json();

  const { page, api, control, home } = await startApp({
    settings: AFTER_SETUP,
    env: cloud.applicationEnv,
  });
  await openSettings(page, "General");
  await page.getByText("Not signed in").waitFor();
  await page.getByRole("link", { name: "Sign in" }).click();
  await page.getByLabel("Email address").fill("ada@example.test");
  await page.keyboard.press("Enter");
  const codeIsAsked = page.getByRole("heading", { name: "Check your email" });
  await codeIsAsked.waitFor();
  // An agent needs a look before the mail is there.
  await openSettings(page, "General");
  await page.getByRole("link", { name: "Sign in" }).click();
  await codeIsAsked.waitFor();
  await page.keyboard.type(await cloud.mailedCode());
  await page.waitForURL(/#\/chat/);
  await openSettings(page, "General");
  await page.getByText("Signed in as ada@example.test").waitFor();

  await page.getByRole("button", { name: "Set up remote access" }).click();
  await page.getByRole("button", { name: "Set up my HQ" }).click();
  await page.getByAltText("Approval QR code for your trusted phone").waitFor();
  const [approval] = (await overview()).approvals;
  await cloud.operate("POST", `/approvals/${approval.id}`, { decision: "approved" });
  await page.getByRole("button", { name: "Copy HQ id" }).waitFor({ timeout: 40_000 });

  const name = page.getByLabel("Name of this HQ");
  await name.fill("  Studio ");
  await card(page, "HQ").getByRole("button", { name: "Save" }).press("Enter");
  await page.getByText("Saved.").waitFor();
  await focusReaches(name);

  const others = card(page, "Other HQs on your account");
  const remove = async (answer: string) => {
    await others.getByRole("button", { name: "Remove from account" }).click();
    await expect.poll(control.boxes).toHaveLength(1);
    await control.answerBox(answer);
  };
  await remove("Cancel");
  await remove("Remove from account");
  await others.getByText("HQ removed from your account.").waitFor();
  await others.getByText("No other HQs on your account.").waitFor();
  expect((await overview()).accounts[0].gateways).toMatchObject([
    { displayName: "Attic", status: "revoked" },
    { displayName: "Studio", status: "active" },
  ]);

  await page.getByRole("button", { name: "Sign out" }).press("Enter");
  await others.getByText("Sign in to manage your account HQs.").waitFor();
  await focusReaches(page.getByRole("link", { name: "Sign in" }));
  expect(await others.getByRole("alert").count()).toBe(0);
  expect(await api.controlPlaneStatus()).toMatchObject({ signedIn: false, email: null });
  // The sign-out has sent what was still queued.
  expect(await (await cloud.operate("GET", "/usage")).text()).toMatch(/gateway_paired.*signed_out/);

  const askGoogle = async (times: number) => {
    await page.getByRole("link", { name: "Sign in" }).click();
    await page.getByRole("button", { name: "Continue with Google" }).click();
    await expect.poll(control.opened).toHaveLength(times);
    const target = (await control.opened()).at(-1)?.target ?? "";
    return async () => {
      const body = new URLSearchParams({ email: "ada@example.test" });
      const answer = await fetch(target, { method: "POST", body, redirect: "manual" });
      const args = [answer.headers.get("location") ?? ""];
      await (await startAppProcess({ home, env: cloud.applicationEnv, args })).exited;
    };
  };
  const signInTooLate = await askGoogle(1);
  await page.getByRole("button", { name: "Cancel" }).click();
  await signInTooLate();
  await page.getByText("Google and Apple are available again").first().waitFor({ state: "hidden" });
  await openSettings(page, "General");

  // Whoever goes on working until the browser is done stays where he is.
  const signInMeanwhile = await askGoogle(2);
  await openSettings(page, "General");
  await signInMeanwhile();
  await others.getByText("No other HQs on your account.").waitFor();
  await page.getByText("Share usage data").waitFor();
});
