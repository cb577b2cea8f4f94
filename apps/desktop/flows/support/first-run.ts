import type { Page } from "playwright-core";
import { expect } from "vitest";
import { createAccountClient } from "../../../../tools/cloud/src/testing/account-client.ts";
import { createControlPlaneClient } from "../../src/main/account/control-plane-client.ts";
import type { Operator, TestCloud } from "./cloud.ts";

const ADA = "ada@example.test";

/** Ada has been here before, on another computer. */
export async function accountWithHqAndPhone(cloud: TestCloud): Promise<void> {
  const account = await createAccountClient(() => cloud).signUp(ADA);
  const controlPlane = createControlPlaneClient(cloud.controlPlaneUrl, async () => account.bearer);
  await controlPlane.createGateway({ gatewayId: "7c9e6679-attic", publicKey: "key" });
  await cloud.operate("POST", "/signers", { email: ADA });
}

/** Enters the mailed code, by keyboard alone. */
export async function signIn(page: Page, cloud: Operator, email = ADA): Promise<void> {
  await page.getByLabel("Email address").fill(email);
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: "Check your email" }).waitFor();
  await page.keyboard.type(await cloud.mailedCode());
}

/** The same for an address without an account, which needs a password too. */
export async function signUp(page: Page, cloud: Operator, email = ADA): Promise<void> {
  await signIn(page, cloud, email);
  await page.getByLabel("Password", { exact: true }).fill("long enough");
  await page.keyboard.press("Enter");
}

export async function nameHq(page: Page, name: string): Promise<void> {
  await page.getByRole("heading", { name: "Your HQ is ready" }).waitFor({ timeout: 40_000 });
  // Over the proposed one.
  await page.keyboard.type(name);
  expect(await page.getByLabel("Name of this HQ").inputValue()).toBe(name);
  await page.keyboard.press("Enter");
  await page.getByRole("heading", { name: /^Add your i?[Pp]hone$/ }).waitFor();
}

export async function skipPhone(page: Page): Promise<void> {
  // Until the code is there, the button may still move.
  await page.getByAltText(/^QR code/).waitFor();
  await page.getByRole("button", { name: "Skip for now" }).click();
  await page.getByRole("heading", { name: "Connect an AI provider" }).waitFor();
}
