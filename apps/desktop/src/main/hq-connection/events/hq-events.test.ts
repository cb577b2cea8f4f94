import { once } from "node:events";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { PushToPage } from "../../lib/push-to-page.ts";
import type { GatewayEndpoint } from "../active-hq/endpoint.ts";
import { elapse, pendingWaits, resetClock } from "../testing/manual-clock.ts";
import { patience } from "../testing/patience.ts";
import type { GatewayEventStreamManager } from "./event-stream.ts";
import { createHqEvents } from "./hq-events.ts";

vi.mock("../../lib/timers.ts", () => import("../testing/manual-clock.ts"));

let hq: Server;
let endpoint: GatewayEndpoint | null;
let events: GatewayEventStreamManager;
/** Pushes to the page and changes to the cache, in order. */
let seen: unknown[];

/** The next connection of the stream. */
async function connection(status = 200): Promise<ServerResponse> {
  const [request, response] = (await once(hq, "request")) as [IncomingMessage, ServerResponse];
  expect(request.url).toBe("/events");
  expect(request.headers).toMatchObject({ authorization: "Bearer bearer", "x-relay": "yes" });
  response.writeHead(status, { "content-type": "text/event-stream" });
  response.flushHeaders();
  return response;
}

const seenNext = (...expected: unknown[]) =>
  vi.waitFor(() => expect(seen).toEqual(expected), patience);

const opened = ["gateway:eventsOpened"];
const resynced = [
  "chat:conversationInvalidated",
  { type: "resynced", conversation: { id: "*", origin: "gateway" } },
];

beforeEach(async () => {
  hq = createServer().listen(0, "127.0.0.1");
  await once(hq, "listening");
  endpoint = {
    mode: "local",
    managementBaseUrl: `http://127.0.0.1:${(hq.address() as AddressInfo).port}`,
    chatBaseUrl: "",
    managementToken: "bearer",
    chatToken: "",
    headers: { "x-relay": "yes" },
    capabilities: [],
  };
  seen = [];
  const push: PushToPage = ({ channel }, ...args) => void seen.push([channel, ...args]);
  events = createHqEvents({
    getEndpoint: async () => endpoint,
    push,
    forgetConversation: async (id) => void seen.push(`forgot ${id}`),
  });
});

afterEach(() => {
  events.stop();
  hq.close();
  hq.closeAllConnections();
  resetClock();
});

it("forwards every event and takes deleted conversations out of the cache first", async () => {
  events.restart();
  const response = await connection();
  response.write("data: without a type\n\n: a comment\nevent: agent:registered\ndata: {}\ndata: 2");
  response.write('\n\nevent:conversation:deleted\r\ndata:{"conversationId":"ü');
  const rest = Buffer.from('é"}\r\n\r\nevent: conversation:changed\ndata: {"conversationId":1}\n');
  response.write(rest.subarray(0, 1));
  await seenNext(opened, ["gateway:event", "agent:registered", "{}"]);
  response.write(rest.subarray(1));
  const conversation = { id: "üé", origin: "gateway" };
  await seenNext(
    opened,
    ["gateway:event", "agent:registered", "{}"],
    ["gateway:event", "conversation:deleted", '{"conversationId":"üé"}'],
    "forgot üé",
    ["chat:conversationInvalidated", { type: "deleted", conversation }],
    ["gateway:event", "conversation:changed", '{"conversationId":1}'],
  );
});

it("tells of many equal events once, and leaves an HQ that floods it for a while", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  const changed = (id: number) =>
    `event: conversation:changed\ndata: {"conversationId":"${id}"}\n\n`;
  events.restart();
  const first = await connection();
  first.write(changed(1).repeat(90));
  first.write("event: agent:removed\ndata: {}\n\n");
  await vi.waitFor(() => expect(seen.at(-1)).toContain("agent:removed"), patience);
  expect(seen.length).toBeLessThan(15);

  const floods = [
    Array.from({ length: 5000 }, (_, id) => changed(id)).join(""),
    "event: ".padEnd(2_000_000, "x"),
  ];
  let response = first;
  for (const flood of floods) {
    const closed = once(response, "close");
    response.write(flood);
    await closed;
    await elapse(5000);
    response = await connection();
    await vi.waitFor(() => expect(seen.at(-1)).toEqual(resynced), patience);
  }
  warn.mockRestore();
});

it("comes back 5 s after its end and says once that something was missed", async () => {
  events.restart();
  (await connection()).end();
  await elapse(5000);
  (await connection(401)).end();
  await elapse(5000);
  expect(seen).toEqual([opened]);
  const response = await connection();
  response.write("event: agent:removed\ndata: {}\n\n");
  await seenNext(opened, opened, resynced, ["gateway:event", "agent:removed", "{}"]);

  seen = [];
  events.restart();
  (await connection()).write("event: agent:removed\ndata: {}\n\n");
  await seenNext(opened, ["gateway:event", "agent:removed", "{}"]);
});

it("says that something was missed when it opens after the pages have gone on", async () => {
  const goneOn = events.restart();
  const [, response] = (await once(hq, "request")) as [IncomingMessage, ServerResponse];
  await elapse(1000);
  await goneOn;
  response.writeHead(200).flushHeaders();
  await seenNext(opened, resynced);
});

it("shows no key to whoever listens where an HQ has ended", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const asked = vi.fn();
  hq.on("request", asked);
  const assertHqThere = () => Promise.reject(new Error("The HQ has ended."));
  endpoint = endpoint && { ...endpoint, assertHqThere };
  events.restart();
  await vi.waitFor(() => expect(pendingWaits()).toEqual([5000]), patience);
  expect(asked).not.toHaveBeenCalled();
  warn.mockRestore();
});

it("waits for an HQ without a word, and warns when one can't be reached", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => undefined);
  const address = endpoint;
  endpoint = null;
  events.restart();
  await elapse(5000);
  expect(warn).not.toHaveBeenCalled();

  endpoint = address && { ...address, managementBaseUrl: "http://127.0.0.1:1" };
  await elapse(5000);
  await vi.waitFor(() => expect(pendingWaits()).toEqual([5000]), patience);
  expect(warn).toHaveBeenCalledWith(
    "[sse] Gateway event stream disconnected:",
    expect.stringContaining("HQ"),
  );
  // The log of an HQ that stays away for days would grow without end.
  await elapse(5000);
  await vi.waitFor(() => expect(pendingWaits()).toEqual([5000]), patience);
  expect(warn).toHaveBeenCalledOnce();
  events.stop();
  expect(pendingWaits()).toEqual([]);
  warn.mockRestore();
});

it("gives up a stream that has given signs of life and falls silent", async () => {
  const warn = vi.spyOn(console, "warn").mockReturnValue();
  events.restart();
  const response = await connection();
  response.write(": welcome\n\n: still here\n\nevent: agent:registered\ndata: {}\n\n");
  await seenNext(opened, ["gateway:event", "agent:registered", "{}"]);
  const closed = once(response, "close");
  await elapse(90_000);
  await closed;
  await elapse(5000);
  await connection();
  await vi.waitFor(() => expect(seen).toContainEqual(resynced), patience);
  warn.mockRestore();
});
