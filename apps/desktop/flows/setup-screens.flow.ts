import { once } from "node:events";
import { createServer } from "node:net";
import { onTestFinished } from "vitest";
import { accountWithHqAndPhone, signIn } from "./support/first-run.ts";
import { keychainMayAsk } from "./support/main-process-preload.ts";
import {
  click,
  enter,
  go,
  gone,
  type Places,
  press,
  read,
  reload,
  type Step,
  scan,
  see,
  typeMailedCode,
  windowWith,
} from "./support/walk-steps.ts";
import { startWalker, walk } from "./support/walks.ts";

walk("first run", async () => ({
  app: await startWalker({ env: keychainMayAsk }),
  places: {
    "signing in": [see("button", "Continue with Google")],
    "signing in through the browser": [
      click("Continue with Google"),
      see("button", "Open the browser again"),
    ],
    "the mailed code": [
      click(/^(Cancel|Back)/),
      enter("Email address", "ada@example.test"),
      see("heading", "Check your email"),
    ],
    "a password": [typeMailedCode, see("heading", "Create a password")],
    "the keychain's question": [enter("Password", "long enough"), see("img", /keychain window$/)],
    "naming the HQ": [click("Set up my HQ"), see("heading", "Your HQ is ready")],
    "adding a phone": [enter("Name of this HQ", "Attic Mac"), see("img", /^QR code/)],
    "choosing a provider": [click("Skip for now"), see("heading", "Connect an AI provider")],
    "its key": [click("Continue with Anthropic"), see("heading", "Connect to Anthropic")],
    "its sign-in": [click("Sign in with Claude"), read("Code from Claude")],
    "all set": [
      click("Cancel"),
      enter("API key", "sk-ant-secret"),
      see("heading", "You are all set"),
    ],
    "the first agent": [press("Enter"), read("Provider key added"), gone("Refresh models")],
    "an empty inbox": [go("/needs-you", /^Needs you/)],
    "no connectors": [go("/settings/connectors", /^Connectors/)],
    "no plugins": [go("/settings/plugins", "Plugins")],
    "no devices": [go("/settings/devices", "Devices"), read("No devices paired yet.")],
    "a first phone": [click("Add your phone"), see("img", /^QR code/)],
    "its approval": [
      scan(/^QR code/),
      windowWith("button", "Allow"),
      read("Your phone scanned this code."),
    ],
    "an allowed phone": [({ control }) => control.answerBox("Allow"), read("No QR code needed.")],
    "no messaging apps": [go("/settings/messaging-apps", "Messaging Apps")],
  },
}));

/** The account has an HQ and a trusted phone, and another program has the new HQ's port at first. */
walk("a second computer", async () => {
  // The system gives those above to whoever asks next, also once this one is free again.
  const port = 20_000 + (process.pid % 10_000);
  const other = createServer().listen(port, "127.0.0.1");
  onTestFinished(() => void other.close());
  await once(other, "listening");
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
});
