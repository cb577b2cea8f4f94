import { once } from "node:events";
import { type AddressInfo, createServer } from "node:net";
import { onTestFinished } from "vitest";
import { AFTER_SETUP, type AppOptions, startApp } from "./app.ts";
import { startTestCloud } from "./cloud.ts";
import { accountWithHqAndPhone, signIn } from "./first-run.ts";
import { playTrial, playTrialIn, readsFailBut } from "./hq-trial.ts";
import { keychainMayAsk } from "./main-process-preload.ts";
import { AGENTS, CHAT, FAILED_READS, FIRST_RUN, MESSAGING_WIZARDS, SETTINGS } from "./places.ts";
import { relayEnv, startRemoteHq } from "./remote-hq.ts";
import {
  alert,
  click,
  dialog,
  enter,
  go,
  leave,
  open,
  type Places,
  pick,
  read,
  reload,
  type Step,
  scan,
  see,
  type Walker,
} from "./walk-steps.ts";

type Walk = () => Promise<{ readonly app: Walker; readonly places: Places }>;

const walk =
  (places: Places, options: AppOptions = { settings: AFTER_SETUP }): Walk =>
  async () => ({ app: await startWalker(options), places });

/** Every screen, tab and dialog. Each walk has an application of its own. */
export const WALKS: Readonly<Record<string, Walk>> = {
  "first run": walk(FIRST_RUN, { env: keychainMayAsk }),
  "a second computer": secondComputer,
  "a start that fails": walk(
    { "no keychain": [see("heading", "Your HQ did not start")] },
    { settings: AFTER_SETUP, env: { DBUS_SESSION_BUS_ADDRESS: "unix:path=/nowhere" } },
  ),
  chat: walk(CHAT),
  agents: walk(AGENTS),
  settings: walk(SETTINGS),
  "messaging wizards": walk(MESSAGING_WIZARDS),
  "a remote HQ": remoteHq,
  "failed reads": walk(FAILED_READS),
};

/** The account has an HQ and a trusted phone, and another program has the new HQ's port at first. */
async function secondComputer(): ReturnType<Walk> {
  const other = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void other.close());
  await once(other, "listening");
  const { port } = other.address() as AddressInfo;
  const env = { ...keychainMayAsk, KM_GATEWAY_CHANNEL_PORT: String(port) };
  const freePort: Step = () => once(other.close(), "close");

  const places: Places = {
    "the account's HQs": [
      ({ cloud }) => accountWithHqAndPhone(cloud),
      ({ page, cloud }) => signIn(page, cloud),
      see("heading", "Your account already has an HQ"),
    ],
    "an HQ that did not start": [
      click("Set up a new HQ on this Mac"),
      see("heading", "Your HQ did not start"),
    ],
    "approving the HQ": [freePort, click("Try again"), see("img", /^Approval QR code/)],
    "the phone's app": [
      scan(/^Approval QR code/),
      enter("Name of this HQ", "Studio Mac"),
      see("img", /^QR code/),
    ],
    "the keychain's question": [reload, see("button", "Start my HQ")],
    "steps left for later": [
      click("Start my HQ"),
      see("img", /^QR code/),
      click("Skip for now"),
      see("heading", "Connect an AI provider"),
      click("Do this later"),
      read("Not connected"),
    ],
    "approving a device": [
      click("Add now"),
      click("Show QR code"),
      see("img", /^Approval QR code/),
    ],
    "its pairing code": [
      scan(/^Approval QR code/),
      see("img", /^Pairing QR code/),
      see("button", /^Revoke Android phone/),
    ],
  };
  return { app: await startWalker({ env }), places };
}

async function remoteHq(): ReturnType<Walk> {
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
}

/** The application at its smallest size. */
async function startWalker(options: AppOptions): Promise<Walker> {
  const cloud = await startTestCloud();
  const app = await startApp({ ...options, env: { ...cloud.applicationEnv, ...options.env } });
  playTrial(app.home.data, { speed: 20 });
  await app.page.setViewportSize({ width: 800, height: 600 });
  return { ...app, cloud };
}
