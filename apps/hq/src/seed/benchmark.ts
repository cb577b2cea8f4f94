import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { GatewayManagementClient } from "../../../desktop/src/main/hq-connection/management/gateway-management-client.ts";
import { startHq } from "../hq.ts";
import { readLaunchOptions } from "../process/launch-options.ts";
import { createTrials } from "../trials/trial-file.ts";
import { seedFolder } from "./seed-folder.ts";

const ROUNDS = 100;

/** Prints how long the hot routes take in a folder with 1,000 conversations and 100,000 messages. */
const dataDir = mkdtempSync(join(tmpdir(), "hq-benchmark-"));
seedFolder({ dataDir, agents: 10, conversations: 1000, messages: 100_000 });
const hq = await startHq({
  options: readLaunchOptions(["--data-dir", dataDir]),
  bearers: { management: "management", chat: "chat" },
  trials: createTrials(dataDir),
  onShutdown: () => undefined,
});
const client = new GatewayManagementClient(`http://127.0.0.1:${hq.managementPort}`, "management");

async function measure(name: string, call: (round: number) => Promise<unknown>): Promise<void> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const started = performance.now();
    await call(round);
    times.push(performance.now() - started);
  }
  times.sort((a, b) => a - b);
  const at = (share: number) => `${(times[Math.floor(ROUNDS * share)] ?? 0).toFixed(1)} ms`;
  console.log(`${name.padEnd(24)} median ${at(0.5)}, slowest of twenty ${at(0.95)}`);
}

const { items } = await client.listConversations({ limit: 50 });
await measure("health", () => client.health());
await measure("agents", () => client.listAgents());
await measure("conversations", () => client.listConversations({ limit: 50 }));
await measure("bootstrap", (round) =>
  client.getConversationBootstrap(items[round % items.length]?.id ?? ""),
);

hq.close();
rmSync(dataDir, { recursive: true });
