import type { Locator } from "playwright-core";
import type { RunningApp } from "./app.ts";
import { conversation, endOfReply, send, startChat } from "./chat.ts";

/** Takes the user one step further, or waits until something is shown. */
type Step = (app: RunningApp) => Promise<unknown>;
type Role = Parameters<Locator["getByRole"]>[0];
type Name = string | RegExp;

const find = ({ page }: RunningApp, role: Role, name?: Name): Locator =>
  page.getByRole(role, name === undefined ? {} : { name, exact: true }).first();
const click =
  (name: Name, role: Role = "button"): Step =>
  (app) =>
    find(app, role, name).click();
const see =
  (role: Role, name?: Name): Step =>
  (app) =>
    find(app, role, name).waitFor();
const gone =
  (name: Name, role: Role = "button"): Step =>
  (app) =>
    find(app, role, name).waitFor({ state: "detached" });
const press =
  (key: string): Step =>
  ({ page }) =>
    page.keyboard.press(key);
const go =
  (path: string, heading: Name): Step =>
  async (app) => {
    await app.page.evaluate((to) => location.assign(`#${to}`), path);
    await see("heading", heading)(app);
  };
const agent =
  (name: string): Step =>
  async (app) => {
    const { id } = (await app.api.agentsList()).find((one) => one.name === name) ?? {};
    await go(`/agents/${id}`, new RegExp(name))(app);
  };
const tab = (name: string): Step => click(name, "tab");
const play =
  (command: string): Step =>
  async (app) => {
    await send(app, command);
    await conversation(app).getByText(command, { exact: true }).last().waitFor();
    await endOfReply(app);
  };
const say =
  (text: string): Step =>
  (app) =>
    send(app, text);
const read =
  (text: string): Step =>
  ({ page }) =>
    page.getByText(text).last().waitFor();
const dialog = see("dialog");
const closePanel: Step = (app) =>
  find(app, "complementary")
    .getByRole("button", { name: /^Close/ })
    .click();
const leave: Step = async (app) => {
  await press("Escape")(app);
  await find(app, "dialog").waitFor({ state: "detached" });
};

/** Every screen, tab and dialog, in walks: the way to a place begins at the place before it. */
export const WALKS: Record<string, Record<string, readonly Step[]>> = {
  chat: {
    "a chat": [],
    "rich text": [play("/markdown")],
    tools: [play("/tools")],
    "a failed reply": [play("/provider-failure")],
    "replacing a key": [click("Replace API key"), dialog],
    "a question": [leave, play("/question"), see("radio")],
    "sub-agents": [play("/subagents"), click("Toggle sub-agent panel"), see("complementary")],
    "a held email": [closePanel, play("/held-send")],
    "the live browser": [play("/browser"), click("View browser"), see("complementary", "Browser")],
    "a goal": [closePanel, play("/todo"), play("/goal-blocked")],
    "the model picker": [click(/^Claude Sonnet/)],
    "the agent picker": [press("Escape"), press("Control+n"), dialog],
    "the chat browser": [leave, press("Control+o"), dialog],
    "the shortcuts": [leave, press("Control+/"), dialog],
    "the delivery chooser": [
      leave,
      say("/wait 600"),
      see("button", "Cancel response"),
      say("maybe count the lines"),
      dialog,
    ],
    "the queue": [press("Enter"), read("Follow-ups (1)")],
    "the close sheet": [({ control }) => control.closeWindow(), dialog],
    "the empty chat": [leave, click(/^Close /), see("heading", "Recent")],
    "the narrow sidebar": [click("Collapse sidebar")],
  },
  agents: {
    "needs you": [go("/needs-you", /^Needs you/)],
    "the office": [go("/office", "Office"), see("group", /^Office floor/)],
    "the agents": [go("/agents", "Crewlet"), see("table")],
    "removing an agent": [click("Remove Wren"), dialog],
    "a new agent": [leave, go("/deploy", "Create agent"), gone("Refresh models")],
    "its advanced part": [click(/^Advanced/)],
    overview: [agent("Mira")],
    configuration: [tab("Configuration")],
    "its models": [click(/^Models/)],
    "its tools": [click(/^Tools/)],
    skills: [tab("Skills")],
    memory: [tab("Memory")],
    "editing a memory": [click(/^tone/), click("Edit"), dialog],
    browser: [leave, tab("Browser")],
    "deleting a profile": [click(/^Delete profile/), dialog],
    channels: [leave, tab("Channels")],
    work: [agent("Juno"), tab("Work")],
    "a new routine": [click("New routine")],
    "no channels": [agent("Robin"), tab("Channels")],
    "no skills": [tab("Skills")],
    "a new skill": [click("+ Create")],
    "no memories": [tab("Memory")],
    "an unknown address": [go("/nowhere", "Nothing is here")],
  },
  settings: {
    general: [go("/settings", "General")],
    "restarting the HQ": [click("Restart HQ"), dialog],
    "changing the HQ": [leave, click("Change HQ")],
    "an existing HQ": [click(/^Connect existing HQ/)],
    "an HQ on a server": [click("Back"), click(/VPS|server/)],
    "agent defaults": [go("/settings/agent-defaults", "Agent defaults")],
    "chat settings": [go("/settings/chat", "Chat")],
    providers: [go("/settings/ai-providers", "AI Providers")],
    "a new key": [click("Add key for Anthropic"), dialog],
    connectors: [leave, go("/settings/connectors", /^Connectors/)],
    "a new connector": [click("Add Connector"), dialog],
    plugins: [leave, go("/settings/plugins", "Plugins")],
    "trusting a plugin": [click("Trust"), dialog],
    "removing a plugin": [leave, click("Remove"), dialog],
    "browser settings": [leave, go("/settings/browser", "Browser")],
    devices: [go("/settings/devices", "Devices")],
    "messaging apps": [go("/settings/messaging-apps", "Messaging Apps")],
    "a messaging app": [click(/Crew bot/, "link"), see("button", "Delete channel")],
    "a new rule": [click("Add routing rule")],
    "deleting a channel": [click("Delete channel"), dialog],
    "a new Telegram bot": [leave, go("/settings/messaging-apps/new-telegram", /Telegram/)],
    "a new WhatsApp number": [go("/settings/messaging-apps/new-whatsapp", /WhatsApp/)],
    "under the hood": [go("/under-the-hood", "Under the Hood")],
    "its models": [tab("Models")],
  },
};

/** The application at its smallest size, in the chat in which the crew has moved in. */
export async function startWithCrew(): Promise<RunningApp> {
  const app = await startChat();
  await app.page.setViewportSize({ width: 800, height: 600 });
  await play("/crewlet")(app);
  await conversation(app).getByText("have moved in").waitFor();
  return app;
}
