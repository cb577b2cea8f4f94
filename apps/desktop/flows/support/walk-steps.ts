import type { Locator } from "playwright-core";
import { vi } from "vitest";
import type { RunningApp } from "./app.ts";
import { endOfReply, send } from "./chat.ts";
import type { TestCloud } from "./cloud.ts";
import { playTrial, readsFailBut } from "./hq-trial.ts";
import { atRest } from "./inspection.ts";
import { readQrCode, scanWithPhone } from "./phone.ts";

export type Walker = RunningApp & { readonly cloud: TestCloud };
/** Takes the user one step further, or waits until something is shown. */
export type Step = (app: Walker) => Promise<unknown>;
/** The way to a place begins at the place before it. */
export type Places = Readonly<Record<string, readonly Step[]>>;
type Role = Parameters<Locator["getByRole"]>[0];
type Name = string | RegExp;

const find = ({ page }: RunningApp, role: Role, name?: Name): Locator =>
  page.getByRole(role, name === undefined ? {} : { name, exact: true }).first();
export const click =
  (name: Name, role: Role = "button"): Step =>
  (app) =>
    clickAtRest(find(app, role, name));
/** For a button at the end of a chat, which may still glide from under a click. */
export const pressButton =
  (name: Name): Step =>
  (app) =>
    find(app, "button", name).press("Enter");
export const focus =
  (name: Name): Step =>
  (app) =>
    find(app, "button", name).focus();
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
export const open =
  (path: string): Step =>
  ({ page }) =>
    page.evaluate((to) => location.assign(`#${to}`), path);
export const go =
  (path: string, heading: Name): Step =>
  async (app) => {
    await open(path)(app);
    await see("heading", heading)(app);
  };
export const openAgent =
  (name: string): Step =>
  async (app) => {
    const { id } = (await app.api.agentsList()).find((one) => one.name === name) ?? {};
    await open(`/agents/${id}`)(app);
  };
export const agent =
  (name: string): Step =>
  async (app) => {
    await openAgent(name)(app);
    await see("heading", new RegExp(name))(app);
  };
export const tab =
  (name: string): Step =>
  async (app) => {
    await click(name, "tab")(app);
    await app.page.getByRole("tab", { name, exact: true, selected: true }).waitFor();
  };
export const play =
  (command: string): Step =>
  async (app) => {
    await send(app, command);
    await endOfReply(app);
  };
export const say =
  (text: string): Step =>
  (app) =>
    send(app, text);
/** Where the keyboard is. */
export const type =
  (text: string): Step =>
  ({ page }) =>
    page.keyboard.type(text);
export const read =
  (text: string): Step =>
  ({ page }) =>
    page.getByText(text).last().waitFor();
export const dialog = see("dialog");
export const alert: Step = ({ page }) =>
  page.getByRole("main").getByRole("alert").first().waitFor();
export const menu = see("menu");
export const closePanel: Step = async (app) => {
  const panel = find(app, "complementary");
  await clickAtRest(panel.getByRole("button", { name: /^Close(?! thread$)/ }));
  await panel.waitFor({ state: "detached" });
};
/** Closes a dialog, a menu or a picker. */
export const leave: Step = async ({ page }) => {
  await page.keyboard.press("Escape");
  await page
    .locator("[role=dialog], [data-radix-popper-content-wrapper]:not(:has([role=tooltip]))")
    .waitFor({ state: "detached" });
};
export const reload: Step = ({ page }) => page.reload();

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
    clickAtRest(page.getByRole("main").getByRole("button", { name: new RegExp(`^${name}`) }));

/** To a first chat. */
export const moveIn: readonly Step[] = [
  pick("Robin"),
  see("region", "Conversation"),
  play("/crewlet"),
  read("have moved in"),
];

/** The played phone scans the code that the page shows under this name. */
export const scan =
  (name: Name): Step =>
  async (app) =>
    scanWithPhone(app.cloud, await readQrCode(find(app, "img", name)));
/** Until another window has opened and shows this. */
export const windowWith =
  (role: Role, name: string): Step =>
  ({ page }) =>
    vi.waitUntil(async () => {
      const others = page
        .context()
        .pages()
        .filter((other) => other !== page);
      const counts = await Promise.all(
        others.map((other) => other.getByRole(role, { name }).count()),
      );
      return counts.some(Boolean);
    }, 30_000);
export const failReadsBut =
  (...paths: string[]): Step =>
  async ({ home }) =>
    playTrial(home.data, readsFailBut(...paths));
/** Until the page is loaded anew, a screen that writes a date fails. */
export const breakDates: Step = ({ page }) =>
  page.evaluate(() => {
    Date.prototype.toLocaleDateString = () => {
      throw new RangeError("Invalid time value");
    };
  });

/** What is still being read or slides in may move a control between the aim and the click. */
async function clickAtRest(control: Locator): Promise<void> {
  await control.waitFor();
  await atRest(control.page());
  // As a hand that goes there: what has just come under a resting pointer takes no click.
  await control.page().mouse.move(0, 0);
  await control.click();
}
