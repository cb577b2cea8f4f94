import { expect, test } from "vitest";
import { AFTER_SETUP } from "./support/app.ts";
import { playTrialIn, readsFailBut } from "./support/hq-trial.ts";
import { relayEnv, startRemoteHq } from "./support/remote-hq.ts";
import { reloaded, shared } from "./support/shared.ts";
import {
  agent,
  alert,
  breakDates,
  click,
  dialog,
  failReadsBut,
  go,
  leave,
  open,
  openAgent,
  type Places,
  pick,
  play,
  pressButton,
  read,
  reload,
  type Step,
  see,
  tab,
} from "./support/walk-steps.ts";
import { openWalker, startWalker, walk } from "./support/walks.ts";

walk("a remote HQ", async () => {
  const { fields, relay, dataDir } = await startRemoteHq("Ada");
  const fill: Step = async ({ page }) => {
    for (const [label, text] of Object.entries(fields)) {
      await page.getByLabel(label, { exact: true }).fill(text);
    }
  };
  const places: Places = {
    "a tested connection": [
      see("navigation", "Main"),
      go("/settings", "General"),
      click("Change HQ"),
      click(/^Connect existing HQ/),
      fill,
      click("Test connection"),
      read("Connection looks good"),
    ],
    "its settings": [click("Use this HQ"), read("Ada's place - healthy")],
    "a folder on its computer": [
      open("/chat"),
      pick("Ada"),
      click(/^Set directory/),
      click("Change directory…", "menuitem"),
      dialog,
    ],
    // An HQ on this computer that can't list its agents counts as one that did not start.
    "a chat without agents": [
      leave,
      click(/^Close /),
      async () => playTrialIn(dataDir, readsFailBut()),
      reload,
      alert,
    ],
    "no list of agents": [go("/agents", "Crewlet"), read("Your agents did not load.")],
    "no office": [go("/office", "Office"), alert],
    "out of reach": [relay.close, reload, see("heading", "Saved HQ is not reachable")],
    "another connection": [click("Edit HQ connection"), see("button", /^Connect existing HQ/)],
  };
  return { app: await startWalker({ settings: AFTER_SETUP, env: relayEnv }), places };
});

walk("failed reads", async () => ({
  app: await openWalker(),
  places: {
    "a chat": [
      pick("Robin"),
      see("region", "Conversation"),
      play("/provider-failure"),
      failReadsBut("/agents", "/conversations*"),
      reload,
      see("region", "Conversation"),
    ],
    "its models": [pressButton(/^claude/), read("The models did not load.")],
    "its keys": [leave, pressButton("Replace API key"), read("could not be read.")],
    "needs you": [leave, go("/needs-you", /^Needs you/), alert],
    "a new agent": [go("/deploy", "Create agent"), read("Model catalog check failed.")],
    "an agent": [agent("Robin"), alert],
    ...Object.fromEntries(
      ["Skills", "Memory", "Work", "Channels"].map((name) => [`its ${name}`, [tab(name), alert]]),
    ),
    "agent defaults": [go("/settings/agent-defaults", "Agent defaults"), alert],
    "chat settings": [go("/settings/chat", "Chat"), alert],
    providers: [go("/settings/ai-providers", "AI Providers"), read("No AI providers available")],
    connectors: [go("/settings/connectors", /^Connectors/), alert],
    plugins: [go("/settings/plugins", "Plugins"), alert],
    "browser settings": [go("/settings/browser", "Browser"), alert],
    "messaging apps": [go("/settings/messaging-apps", "Messaging Apps"), alert],
    "under the hood": [go("/under-the-hood", "Under the Hood"), tab("Models"), alert],
    "a tab that stopped": [breakDates, openAgent("Robin"), read("This part stopped working.")],
  },
}));

const openWithoutKeychain = shared(
  () =>
    startWalker({
      settings: AFTER_SETUP,
      env: { DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" },
    }),
  reloaded,
);

test("a Linux without a keychain is told what it lacks", async () => {
  const { page } = await openWithoutKeychain();
  expect(await page.getByRole("alert").textContent()).toMatch(
    /^Reason: This computer has no keychain that orvanta can/,
  );
});

walk("a start that fails", async () => ({
  app: await openWithoutKeychain(),
  places: { "no keychain": [see("heading", "Your HQ did not start")] },
}));
