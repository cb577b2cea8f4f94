import type { Locator } from "playwright-core";
import { expect } from "vitest";
import type { RunningApp } from "./app.ts";
import { endOfReply, messageBox, send } from "./chat.ts";
import type { Operator } from "./cloud.ts";

export type Walker = RunningApp & { readonly cloud: Operator };
/** Takes the user one step further, or waits until something is shown. */
export type Step = (app: Walker) => Promise<unknown>;
type Role = Parameters<Locator["getByRole"]>[0];
type Name = string | RegExp;

const find = ({ page }: RunningApp, role: Role, name?: Name): Locator =>
  page.getByRole(role, name === undefined ? {} : { name, exact: true }).first();
export const click =
  (name: Name, role: Role = "button"): Step =>
  (app) =>
    find(app, role, name).click();
/** For a button at the end of a chat, which may still glide from under a click. */
export const pressButton =
  (name: Name): Step =>
  (app) =>
    find(app, "button", name).press("Enter");
export const see =
  (role: Role, name?: Name): Step =>
  (app) =>
    find(app, role, name).waitFor();
export const gone =
  (name: Name, role: Role = "button"): Step =>
  (app) =>
    find(app, role, name).waitFor({ state: "detached" });
export const press =
  (key: string): Step =>
  ({ page }) =>
    page.keyboard.press(key);
export const go =
  (path: string, heading: Name): Step =>
  async (app) => {
    await app.page.evaluate((to) => location.assign(`#${to}`), path);
    await see("heading", heading)(app);
  };
export const agent =
  (name: string): Step =>
  async (app) => {
    const { id } = (await app.api.agentsList()).find((one) => one.name === name) ?? {};
    await go(`/agents/${id}`, new RegExp(name))(app);
  };
export const tab = (name: string): Step => click(name, "tab");
export const play =
  (command: string): Step =>
  async (app) => {
    await send(app, command);
    // The box is emptied once the HQ has taken the message, and only then does a reply run.
    await expect.poll(() => messageBox(app).inputValue()).toBe("");
    await endOfReply(app);
  };
export const say =
  (text: string): Step =>
  (app) =>
    send(app, text);
export const read =
  (text: string): Step =>
  ({ page }) =>
    page.getByText(text).last().waitFor();
export const dialog = see("dialog");
export const closePanel: Step = (app) =>
  find(app, "complementary")
    .getByRole("button", { name: /^Close(?! thread$)/ })
    .click();
export const leave: Step = async (app) => {
  await press("Escape")(app);
  await find(app, "dialog").waitFor({ state: "detached" });
};

export const enter =
  (label: string, text: string): Step =>
  async ({ page }) => {
    await page.getByLabel(label, { exact: true }).fill(text);
    await page.keyboard.press("Enter");
  };
export const scanWhatsApp: Step = async ({ cloud }) => {
  const [pairing] = (await (await cloud.operate("GET", "/whatsapp")).json()) as { id: string }[];
  await cloud.operate("POST", `/whatsapp/${pairing?.id}/scan`);
};
export const typeMailedCode: Step = async ({ page, cloud }) =>
  page.keyboard.type(await cloud.mailedCode());
/** Chooses an agent on the page itself: the sidebar has a button of the same name. */
export const pick =
  (name: string): Step =>
  ({ page }) =>
    page
      .getByRole("main")
      .getByRole("button", { name: new RegExp(`^${name}`) })
      .click();
