import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { startRelay } from "../../../../tools/cloud/src/relay/relay.ts";
import { startHq } from "../../../hq/src/hq.ts";
import { readLaunchOptions } from "../../../hq/src/process/launch-options.ts";
import { createTrials } from "../../../hq/src/trials/trial-file.ts";
import { GatewayManagementClient } from "../../src/main/hq-connection/management/gateway-management-client.ts";
import { button } from "./controls.ts";
import { playTrialIn } from "./hq-trial.ts";
import { whenDone } from "./ownership.ts";

const repository = join(import.meta.dirname, "../../../..");
/** With it the application finds the names of a relay on this computer. */
export const relayEnv = {
  NODE_OPTIONS: `--require "${repository}/tools/cloud/src/relay/localhost-names.cjs"`,
};
export const credential = "relay-pass";

export async function startTestRelay(portOf: (gatewayId: string) => number | undefined) {
  const relay = await startRelay({ port: 0, credential, portOf });
  whenDone(relay.close);
  return relay;
}

/** An HQ with one agent, behind a relay of its own. All of them have the same id. */
export async function startRemoteHq(agent: string) {
  const dataDir = mkdtempSync(join(tmpdir(), "orvanta-remote-"));
  const bearers = { management: `manage-${agent}`, chat: `chat-${agent}` };
  const options = readLaunchOptions(["--data-dir", dataDir, "--gateway-id", "hq"]);
  playTrialIn(dataDir, { speed: 20 });
  const hq = await startHq({ options, bearers, trials: createTrials(dataDir), onShutdown() {} });
  whenDone(() => {
    hq.close();
    rmSync(dataDir, { recursive: true });
  });
  const client = new GatewayManagementClient(
    `http://127.0.0.1:${hq.managementPort}`,
    bearers.management,
  );
  for (const { id } of await client.listAgents()) await client.updateAgent(id, { name: agent });
  const relay = await startTestRelay(() => hq.managementPort);
  const fields = {
    "HQ name": `${agent}'s place`,
    "Management URL": relay.url.replace("ws://", "http://hq."),
    "Management token": bearers.management,
    "Chat token": bearers.chat,
    "Relay credential": credential,
  };
  return { fields, relay, dataDir };
}

export async function fill(page: Page, fields: Record<string, string>): Promise<void> {
  for (const [label, text] of Object.entries(fields)) {
    await page.getByLabel(label, { exact: true }).fill(text);
  }
}

/** In the form for an existing HQ. */
export async function connect(page: Page, fields: Record<string, string>): Promise<void> {
  await fill(page, fields);
  await button(page, "Test connection").click();
  await page.getByText("Connection looks good").waitFor();
  await button(page, "Use this HQ").click();
}
