import { type ChildProcess, spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { closeSync, mkdtempSync, openSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getProcessIdentity } from "@orvanta/desktop/process-identity.ts";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { GatewayManagementClient } from "../../../desktop/src/main/hq-connection/management/gateway-management-client.ts";
import { replaceJson } from "../store/replace-file.ts";
import { connectChat } from "../testing/chat-client.ts";
import { BEARERS, messageTo } from "../testing/test-hq.ts";

let dataDir: string;
let children: ChildProcess[];
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), "hq-process-"));
  children = [];
});
afterEach(async () => {
  for (const child of children.filter((one) => one.exitCode === null && !one.signalCode)) {
    child.kill("SIGKILL");
    await once(child, "exit");
  }
  rmSync(dataDir, { recursive: true });
});

/** Started as the application does it: the bearers come on descriptor 3. */
function launch(log: "pipe" | number = "pipe") {
  const entry = join(import.meta.dirname, "../index.ts");
  const ports = ["--management-port", "0", "--channel-port", "0"];
  const rest = ["--hq-instance", "0".repeat(32), "--secrets-fd", "3", "--data-dir", dataDir];
  const child = spawn(process.execPath, ["--disable-sigusr1", entry, ...ports, ...rest], {
    stdio: ["ignore", log, log, "pipe"],
  });
  children.push(child);
  const secrets = child.stdio[3];
  // A killed HQ resets the pipe.
  secrets?.on("error", () => {});
  if (secrets && "end" in secrets) secrets.end(`${JSON.stringify(BEARERS)}\n`);
  let output = "";
  child.stdout?.on("data", (text) => {
    output += text;
  });
  child.stderr?.on("data", (text) => {
    output += text;
  });
  return { child, output: () => output, exit: once(child, "exit") };
}

const portsFile = () => JSON.parse(readFileSync(join(dataDir, "ports.json"), "utf8"));

async function ready({ child, exit, output }: ReturnType<typeof launch>) {
  const listens = new Promise((resolve) =>
    child.stdout?.on("data", () => output().includes("listens") && resolve(true)),
  );
  await Promise.race([listens, exit]);
  const { managementPort, channelPort } = portsFile();
  return {
    client: new GatewayManagementClient(`http://localhost:${managementPort}`, BEARERS.management),
    chatAddress: `ws://127.0.0.1:${channelPort}/ws/chat?token=${BEARERS.chat}`,
  };
}

test("its files prove the running process, and its output holds no bearer", async () => {
  const hq = launch();
  const { client } = await ready(hq);
  const { pid } = hq.child;
  const health = await client.health();
  const { startedAt } = health;
  expect(portsFile()).toMatchObject({ pid, startedAt });
  const lock = () => JSON.parse(readFileSync(join(dataDir, "hq.lock"), "utf8"));
  const proof = { pid, startedAt, processIdentity: await getProcessIdentity(pid ?? 0) };
  expect(lock()).toMatchObject(proof);

  hq.child.kill("SIGTERM");
  expect(await hq.exit).toEqual([0, null]);
  const written = hq.output() + readFileSync(join(dataDir, "requests.jsonl"), "utf8");
  for (const bearer of Object.values(BEARERS)) expect(written).not.toContain(bearer);
});

test("a second HQ on the same folder ends at once with code 3", async () => {
  await ready(launch());
  expect(await launch().exit).toEqual([3, null]);
});

test.runIf(process.platform === "linux")("a log on a full disk ends no HQ", async () => {
  const log = openSync("/dev/full", "w");
  // Each text of it that makes no sense is logged.
  writeFileSync(join(dataDir, "trial.json"), "{");
  const { child } = launch(log);
  closeSync(log);
  await vi.waitFor(portsFile, { timeout: 20_000 });
  const health = () => fetch(`http://127.0.0.1:${portsFile().managementPort}/health`);
  for (const text of ["{{", "{{{"]) {
    writeFileSync(join(dataDir, "trial.json"), text);
    expect((await health()).status).toBe(200);
  }
  expect(child.exitCode).toBeNull();
});

test("a shutdown request ends it, unless a trial says otherwise", async () => {
  const hq = launch();
  const { client } = await ready(hq);
  const shutdown = () =>
    fetch(`${client.access.managementBaseUrl}/lifecycle/shutdown`, {
      method: "POST",
      headers: { authorization: `Bearer ${BEARERS.management}` },
    });
  replaceJson(join(dataDir, "trial.json"), { process: { ignoreShutdown: true } });
  await shutdown();
  hq.child.kill("SIGTERM");
  await new Promise((resolve) => setTimeout(resolve, 150));
  expect((await client.health()).status).toBe("healthy");

  replaceJson(join(dataDir, "trial.json"), {});
  expect((await shutdown()).status).toBe(200);
  expect(await hq.exit).toEqual([0, null]);
});

test("a kill in the middle of a reply loses nothing that was sent", async () => {
  const killed = launch();
  const before = await ready(killed);
  const [agent] = await before.client.listAgents();
  const conversation = await before.client.createConversation(agent?.id ?? "", randomUUID());
  const chat = await connectChat(before.chatAddress);
  await chat.hello();
  await chat.subscribe(conversation);
  const message = messageTo(conversation, "/stream 2000 400");
  chat.send(message);
  await chat.frame("event", ({ seq }) => seq === 100);
  killed.child.kill("SIGKILL");
  await chat.closed;

  const after = await ready(launch());
  const { throughSeq, messages, ...rest } = await after.client.getConversationBootstrap(
    conversation.id,
  );
  expect(rest.conversation).toMatchObject({ status: "interrupted", activeTurnId: null });
  expect(messages.map(({ status }) => status)).toEqual(["completed", "interrupted"]);
  expect(throughSeq).toBeGreaterThan(chat.stream().length);

  const again = await connectChat(after.chatAddress);
  await again.hello();
  await again.subscribe(conversation, 0);
  expect(await again.frame("done")).toMatchObject({ seq: throughSeq, outcome: "interrupted" });
  const live = chat.stream().slice(1);
  expect(again.stream().slice(1, live.length + 1)).toEqual(live);
  again.send(message);
  expect(await again.frame("accepted", () => again.stream().length > throughSeq)).toBeDefined();
});
