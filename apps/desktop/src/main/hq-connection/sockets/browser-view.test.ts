import { setTimeout as delay } from "node:timers/promises";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { RelayedClientFrame } from "../../../shared/chat-commands.ts";
import type { ConversationRef, ConversationSummary } from "../../../shared/conversations.ts";
import { summary } from "../testing/conversation-fixtures.ts";
import { createPage, type Page } from "../testing/development-hq.ts";
import { elapse, resetClock } from "../testing/manual-clock.ts";
import { type ScriptedHq, startScriptedHq } from "../testing/scripted-hq.ts";
import { type BrowserViewClient, createBrowserViewClient } from "./browser-view.ts";

vi.mock("../../lib/timers.ts", () => import("../testing/manual-clock.ts"));

const chat: ConversationSummary = {
  ...summary(),
  origin: "gateway",
  offline: false,
};
const ref: ConversationRef = { id: chat.id, origin: "gateway" };
const ack: RelayedClientFrame = { type: "browser_view_ack", id: "v", seq: 1 };
const started = {
  type: "browser_view_started",
  id: "v",
  width: 800,
  height: 600,
  url: "",
  title: "",
  control: "agent",
};
const socketClosed = { type: "browser_view_stopped", id: "v", reason: "socket_closed" };

let hq: ScriptedHq;
let page: Page;
let view: BrowserViewClient;
let conversation: ConversationSummary | null;
let isConnected: boolean;

beforeEach(async () => {
  hq = await startScriptedHq();
  page = createPage();
  conversation = chat;
  isConnected = true;
  view = createBrowserViewClient({
    endpoint: async () => (isConnected ? hq.endpoint : null),
    findConversation: async () => conversation,
    push: page.push,
  });
});

afterEach(() => {
  view.stop();
  hq.close();
  resetClock();
});

async function watch(maxWidth?: number) {
  const start = view.start(ref, "v", maxWidth);
  const socket = await hq.socket();
  expect(await socket.next()).toMatchObject({ type: "hello" });
  socket.send({ type: "hello_ack", contractVersion: 1 });
  await start;
  return { socket, frame: await socket.next() };
}

const shown = () => page.on("browser-view:frame");

it("starts after the greeting, shows the HQ's frames and passes the viewer's on", async () => {
  const { socket, frame } = await watch();
  expect(frame).toEqual({
    type: "browser_view_start",
    id: "v",
    agentId: chat.agentId,
    conversationId: chat.id,
  });
  socket.send({ type: "voice_state", id: "x" }, started);
  await page.until(() => shown().length === 1);
  expect(shown()).toEqual([started]);
  view.send({ type: "message" } as unknown as RelayedClientFrame);
  view.send(ack);
  expect(await socket.next()).toEqual(ack);

  await view.start(ref, "w", 640);
  expect(await socket.next()).toMatchObject({ id: "w", maxWidth: 640 });
  view.stop();
  expect(await socket.next()).toEqual({ type: "browser_view_stop", id: "w" });
  await socket.closed;
  expect(shown()).toHaveLength(1);
});

describe("a lost connection", () => {
  it.each<[string, string | undefined]>([
    ["closes", undefined],
    ["sends no JSON", "?"],
    ["greets twice", `{"type":"hello_ack","contractVersion":1}`],
  ])("ends the live view when the HQ %s", async (_case, text) => {
    const { socket } = await watch();
    if (text) socket.sendText(text);
    else socket.close();
    await page.until(() => shown().length === 1);
    expect(shown()).toEqual([socketClosed]);
  });

  it("passes on only the first of several presses on a picture that stands still, and ends the view", async () => {
    const { socket } = await watch();
    const point = { kind: "pointer", x: 1, y: 1, button: "left" } as const;
    const press = () =>
      view.send({ type: "browser_view_input", id: "v", input: { ...point, phase: "down" } });
    // A double click.
    press();
    press();
    expect(await socket.next()).toMatchObject({ input: point });
    expect(await socket.next()).toMatchObject({ input: point });
    await delay(50);

    socket.fallSilent();
    for (let times = 0; times < 3; times += 1) press();
    // The wait of the double click ends first, and does nothing.
    await elapse(1000, 1000);
    expect(shown()).toEqual([]);
    await elapse(1000);
    expect(shown()).toEqual([socketClosed]);
    socket.speakAgain();
    expect(await socket.next()).toMatchObject({ input: point });
    await socket.closed;
    expect(await Promise.race([socket.next(), delay(50)])).toBeUndefined();
  });

  it("says nothing of a view that the HQ has ended", async () => {
    const { socket } = await watch();
    const stopped = { type: "browser_view_stopped", id: "v", reason: "session_closed" };
    socket.send(stopped);
    await page.until(() => shown().length === 1);
    socket.close(1000);
    await socket.closed;
    await delay(20);
    expect(shown()).toEqual([stopped]);
  });
});

describe("a start", () => {
  it("fails without an HQ or a conversation", async () => {
    isConnected = false;
    await expect(view.start(ref, "v")).rejects.toThrow("HQ connection not configured");
    conversation = null;
    await expect(view.start(ref, "v")).rejects.toThrow(`Conversation "${ref.id}" not found`);
  });

  it("stands down when the view is stopped meanwhile", async () => {
    const early = view.start(ref, "v");
    view.stop();
    await expect(early).rejects.toThrow("Live view stopped");

    const late = view.start(ref, "v");
    const socket = await hq.socket();
    view.stop();
    await expect(late).rejects.toThrow("Live view connection closed");
    await socket.closed;
  });

  it("fails when the HQ greets with something else or not at all", async () => {
    const first = expect(view.start(ref, "v")).rejects.toThrow("Live view connection closed");
    (await hq.socket()).send(started);
    await first;
    const second = expect(view.start(ref, "v")).rejects.toThrow("Live view connection closed");
    await hq.socket();
    await elapse(10_000);
    await second;
    expect(shown()).toEqual([]);
  });
});
