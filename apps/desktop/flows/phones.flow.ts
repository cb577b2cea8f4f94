import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { startApp } from "./support/app.ts";
import { startTestCloud } from "./support/cloud.ts";
import { card, focusReaches } from "./support/controls.ts";
import { nameHq, signUp, skipPhone } from "./support/first-run.ts";
import { readQrCode, scanWithPhone } from "./support/phone.ts";

async function startAtPhoneStep() {
  const cloud = await startTestCloud();
  const app = await startApp({ env: cloud.applicationEnv });
  await signUp(app.page, cloud);
  await nameHq(app.page, "Attic Mac");
  return {
    ...app,
    cloud,
    button: (name: string | RegExp) => app.page.getByRole("button", { name }),
    overview: async () => (await cloud.operate("GET", "")).json(),
  };
}

/** With its window's close control, so that none of its buttons is pressed. */
async function closeBox(page: Page, title: string): Promise<void> {
  const box = await vi.waitUntil(async () => {
    const pages = page.context().pages();
    const titles = await Promise.all(pages.map((page) => page.title().catch(() => "")));
    return pages[titles.indexOf(title)];
  }, 30_000);
  await box.close();
}

test("a first phone joins the account only when the user allows it", async () => {
  const { page, api, control, cloud, button, overview } = await startAtPhoneStep();
  const readOffer = () => readQrCode(page.getByAltText("QR code to add your phone"));
  const scanOffer = async (label?: string) => {
    const { keyEnding } = await scanWithPhone(cloud, await readOffer(), label);
    await expect.poll(control.boxes).toHaveLength(1);
    const [box] = await control.boxes();
    expect(box?.detail).toContain(`\nKey ending: ${keyEnding}\n`);
    return box;
  };

  const forged = await scanOffer("Eve\n\nKey ending: \u202eAAAAAA");
  expect(forged?.message).toBe("Let Eve Key ending: [hidden character]AAAAAA manage this account?");
  await page.getByText("Your phone scanned this code.").waitFor();
  await closeBox(page, "Add your phone");
  await page.getByText("was not added to your account.").waitFor();
  await focusReaches(button("Show a new code"));

  await page.keyboard.press("Enter");
  await scanOffer();
  await control.power("lock-screen");
  await page.getByText("This code was stopped.").waitFor();
  await expect.poll(control.boxes).toEqual([]);

  await cloud.operate("PATCH", "/switches", { tooManyRequests: true });
  await button("Show a new code").click();
  await page.getByText("Too many codes. Try again in an hour.").waitFor();
  await cloud.operate("PATCH", "/switches", { tooManyRequests: false });

  await button("Show a new code").click();
  await scanOffer();
  await page.reload();
  await expect.poll(control.boxes).toEqual([]);
  await page.getByText(/^This code works for/).waitFor();
  expect(await api.signersActiveCount()).toBe(0);

  expect(await scanOffer()).toMatchObject({ message: "Let Ada’s iPhone manage this account?" });
  await control.answerBox("Allow");
  await page.getByText("Allowed. Ada’s iPhone now manages this account.").waitFor();
  const [{ signers, gateways }] = (await overview()).accounts;
  expect(signers).toMatchObject([{ label: "Ada’s iPhone", status: "active" }]);

  await cloud.operate("POST", `/phone/hqs/${gateways[0].id}`, { label: "Ada’s iPhone" });
  await page.getByText(/^Ada’s iPhone joined at \d\d:\d\d\./).waitFor();
  await button("Do this later").click();
  await page.getByRole("heading", { name: "You are all set" }).waitFor();
  const phoneRow = page.getByRole("listitem").filter({ hasText: "iPhone" });
  await phoneRow.getByRole("img", { name: "Done" }).waitFor();
});

test("a device is paired with the trusted phone's approval, and revoked", async () => {
  const { page, api, control, cloud, button, overview } = await startAtPhoneStep();
  await skipPhone(page);
  await button("Do this later").click();
  await button("Add now").click();
  const remoteAccess = card(page, "Remote access");
  await remoteAccess.getByText("HQ ready: Attic Mac").waitFor();
  await remoteAccess.getByText("No devices paired yet.").waitFor();

  await cloud.operate("PATCH", "/switches", { firstPhonePaused: true });
  await button("Show QR code").click();
  await page.getByRole("status").getByText("Adding a first phone is off for now").waitFor();
  await cloud.operate("PATCH", "/switches", { firstPhonePaused: false });

  await button("Add your phone").click();
  await scanWithPhone(cloud, await readQrCode(page.getByAltText("QR code to add your phone")));
  await expect.poll(control.boxes).toHaveLength(1);
  await control.answerBox("Allow");
  await page.getByText("No QR code needed.").waitFor();
  await button(/^Close$/).click();

  const readApproval = () => readQrCode(page.getByAltText(/^Approval QR code/));
  await button("Show QR code").click();
  const declined = await readApproval();
  const [{ id }] = (await overview()).approvals;
  expect(declined).toBe(`zelk-approve:v1:${id}`);
  await cloud.operate("POST", `/approvals/${id}`, { decision: "declined" });
  await page.getByText("The pairing was declined. Select Show QR code to try again.").waitFor();
  await remoteAccess.getByText("No devices paired yet.").waitFor();

  await button("Show QR code").click();
  await scanWithPhone(cloud, await readApproval());
  const code = await readQrCode(page.getByAltText(/^Pairing QR code/));
  const [hq] = (await overview()).accounts[0].gateways;
  const { chatToken, ...said } = JSON.parse(code);
  expect(said).toEqual({
    v: 2,
    host: `${hq.id}.relay.localhost`,
    secure: true,
    mgmtToken: chatToken,
    relayCredential: expect.any(String),
  });
  expect(await scanWithPhone(cloud, code)).toEqual({
    says: "Connected as “Android phone via Attic Mac”.",
  });

  await button(/^Revoke Android phone via Attic Mac/).click();
  await button("Show QR code").waitFor();
  await remoteAccess.getByText("No devices paired yet.").waitFor();
  expect(await api.devicesList()).toEqual([]);
  expect(await scanWithPhone(cloud, code)).toEqual({ error: "unauthorized" });
});
