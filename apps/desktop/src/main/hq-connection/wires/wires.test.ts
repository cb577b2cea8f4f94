import { once } from "node:events";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { networkInterfaces } from "node:os";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { HqAnswerLostError } from "../../lib/failures.ts";
import { GatewayManagementClient } from "../management/gateway-management-client.ts";
import { askHqOnce } from "../management/hq-fetch.ts";
import { defaultSocketFactory } from "../sockets/chat-socket.ts";
import { type Line, startLine } from "../testing/line.ts";
import { elapse, resetClock, runChores } from "../testing/manual-clock.ts";
import { patience } from "../testing/patience.ts";
import { endWiresElsewhere, endWiresOfLostAddresses } from "./wires.ts";

vi.mock("../../lib/timers.ts", () => import("../testing/manual-clock.ts"));
vi.mock("node:os", async (original) => {
  const os = await original<typeof import("node:os")>();
  return { ...os, networkInterfaces: vi.fn(os.networkInterfaces) };
});

let hq: Server;
let chats: WebSocketServer;
let line: Line;
/** What was asked and has no answer yet, by path. */
let asked: Map<string | undefined, ServerResponse>;

const address = (host = "127.0.0.1") => `http://${host}:${line.port}`;
const answerTo = (path: string) => vi.waitUntil(() => asked.get(path), patience);

/** As the HQ's events are read: it lasts, and may be silent for a minute. */
async function followEvents() {
  const hqAccess = { managementBaseUrl: address(), managementToken: "key", headers: {} };
  const events = askHqOnce(hqAccess, "/events", { method: "GET" });
  (await answerTo("/events")).write(":\n\n");
  const all = (await events).text().catch(() => "ended");
  return { all: () => all };
}

const disable = (agent: string, host?: string) =>
  new GatewayManagementClient(address(host), "key").disableAgent(agent);

async function openChat(): Promise<WebSocket> {
  const hq = { chatBaseUrl: `ws://127.0.0.1:${line.port}`, chatToken: "key" };
  const chat = defaultSocketFactory({ ...hq, headers: {}, capabilities: [] });
  await once(chat, "open");
  return chat;
}

beforeEach(async () => {
  asked = new Map();
  hq = createServer(({ url }, response) => void asked.set(url, response)).listen(0, "127.0.0.1");
  chats = new WebSocketServer({ server: hq });
  await once(hq, "listening");
  line = await startLine((hq.address() as AddressInfo).port);
});

afterEach(() => {
  for (const chat of chats.clients) chat.terminate();
  hq.close();
  hq.closeAllConnections();
  line.close();
  resetClock();
});

it("ends all that waits on a line once the HQ answers elsewhere and no chat's ping on it", async () => {
  const events = await followEvents();
  const chat = await openChat();
  const lost = expect(disable("ada")).rejects.toBeInstanceOf(HqAnswerLostError);
  await answerTo("/agents/ada/disable");
  runChores();
  await once(chat, "pong");
  runChores();

  line.fallSilent();
  // It goes out on a connection of the new network.
  const next = disable("bo");
  (await answerTo("/agents/bo/disable")).end("{}");
  await next;
  runChores();
  await elapse(10_000, 5000);
  await lost;
  expect(await events.all()).toBe("ended");
});

it("leaves the rest alone when another connection of that time still speaks", async () => {
  const events = await followEvents();
  const [chat, other] = [await openChat(), await openChat()];
  const [first] = chats.clients;
  first?.pause();
  for (let pings = 0; pings < 2; pings += 1) {
    runChores();
    await once(other, "pong");
  }
  await vi.waitFor(() => expect(chat.readyState).toBe(chat.CLOSED), patience);
  expect(other.readyState).toBe(other.OPEN);
  asked.get("/events")?.end("still there");
  expect(await events.all()).toContain("still there");
});

it("gives a large message the time of a slow line, also once the system has taken all of it", async () => {
  const chat = await openChat();
  runChores();
  await once(chat, "pong");
  const goOn = line.hold();
  const pictures = "a".repeat(450_000);
  chat.send(pictures);
  await vi.waitFor(() => expect(chat.bufferedAmount).toBe(0), patience);
  for (let pings = 0; pings < 4; pings += 1) runChores();

  const [reader] = chats.clients;
  const arrived = new Promise((resolve) => reader?.on("message", (data) => resolve(String(data))));
  goOn();
  expect(await arrived).toBe(pictures);
  await once(chat, "pong");
  // From now on nothing large is on its way any more.
  line.hold();
  const closed = once(chat, "close");
  for (let pings = 0; pings < 3; pings += 1) runChores();
  await closed;
});

it.each([
  ["a sleep", endWiresElsewhere],
  ["a change of network", endWiresOfLostAddresses],
])("ends what was on its way to an HQ elsewhere after %s", async (_event, notice) => {
  const elsewhere = "[::ffff:127.0.0.1]";
  const lost = expect(disable("ada", elsewhere)).rejects.toBeInstanceOf(HqAnswerLostError);
  await answerTo("/agents/ada/disable");
  vi.mocked(networkInterfaces).mockReturnValueOnce({});
  notice();
  await lost;
});

it("gives up a change only once the HQ says nothing to anybody, and goes on following its events", async () => {
  const events = await followEvents();
  const lost = expect(disable("ada")).rejects.toBeInstanceOf(HqAnswerLostError);
  await answerTo("/agents/ada/disable");
  const next = disable("bo");
  (await answerTo("/agents/bo/disable")).end("{}");
  await next;
  await elapse(10_000);
  await elapse(10_000);
  await lost;
  asked.get("/events")?.end("still there");
  expect(await events.all()).toContain("still there");
});
