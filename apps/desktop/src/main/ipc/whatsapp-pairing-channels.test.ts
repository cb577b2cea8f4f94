import { EventEmitter } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { startCloud } from "../../../../../tools/cloud/src/cloud.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { startAnsweringServer } from "../hq-connection/testing/answering-server.ts";
import { quietDelay } from "../lib/timers.ts";
import { createPageCalls } from "./testing/page-calls.ts";
import { registerWhatsAppPairingHandlers } from "./whatsapp-pairing-channels.ts";

vi.mock("../lib/timers.ts", async (original) => {
  const timers = await original<typeof import("../lib/timers.ts")>();
  return { ...timers, quietDelay: vi.fn(() => timers.quietDelay(10)) };
});

async function setUp({ storeStatus = 200 } = {}) {
  const dataFolder = mkdtempSync(join(tmpdir(), "orvanta-cloud-"));
  const cloud = await startCloud({ accountPort: 0, controlPlanePort: 0, dataFolder });
  const startHq = () =>
    startAnsweringServer(({ line }) =>
      line === "GET /credentials"
        ? { body: ["whatsapp-auth:0a:old", "whatsapp-auth:0b:other"] }
        : { status: storeStatus, body: { error: "The disk is full." } },
    );
  let hq = await startHq();
  let profile: GatewayConnectionProfile = { mode: "local" };
  vi.stubEnv("ORVANTA_WHATSAPP_URL", cloud.applicationEnv.ORVANTA_WHATSAPP_URL);
  onTestFinished(async () => {
    vi.unstubAllEnvs();
    hq.close();
    await cloud.close();
    rmSync(dataFolder, { recursive: true });
  });

  const calls = createPageCalls();
  const page = new EventEmitter();
  const pushed: string[] = [];
  registerWhatsAppPairingHandlers(calls.channels, {
    hq: async () => new GatewayManagementClient(hq.url, "bearer"),
    hqProfile: async () => profile,
    page: () => page,
    onPairing: () => {},
    push: ({ channel }, ..._args) => void pushed.push(channel),
  });

  /** Once a code is shown, does this with the one pairing that waits. */
  async function operate(...actions: string[]) {
    await expect.poll(() => pushed).toContain("whatsapp:qr");
    const address = `${cloud.operatorUrl}operator/whatsapp`;
    const waiting = (await (await fetch(address)).json()) as { id: string }[];
    expect(waiting).toHaveLength(1);
    for (const action of actions) {
      await fetch(`${address}/${waiting[0]?.id}/${action}`, { method: "POST" });
    }
  }
  /** Answers "linked" or why not. */
  const pair = () => calls.ask("whatsapp:startPairing", "0a").then(() => "linked", String);
  const endHq = () => hq.close();
  const startHqAnew = async () => {
    hq = await startHq();
  };
  const chooseOtherHq = () => {
    profile = { mode: "relay", managementBaseUrl: "https://other.example" };
  };
  return {
    requests: () => hq.requests,
    endHq,
    startHqAnew,
    chooseOtherHq,
    page,
    pushed,
    operate,
    pair,
  };
}

test("of two starts in a row only the second pairs, and its keys replace its old ones", async () => {
  const { requests, endHq, startHqAnew, page, pushed, operate, pair } = await setUp();
  const [first, second] = [pair(), pair()];
  expect(await first).toContain("aborted");
  await operate();
  // It takes a while to fetch the phone. The HQ may be away by then, and listen elsewhere afterwards.
  endHq();
  await operate("scan");
  await expect.poll(() => vi.mocked(quietDelay).mock.calls.length).toBeGreaterThan(0);
  await startHqAnew();
  expect(await second).toBe("linked");
  expect(requests().slice(1)).toMatchObject([
    { line: "DELETE /credentials/whatsapp-auth%3A0a%3Aold" },
    { body: { key: "whatsapp-auth:0a:identity" } },
    { body: { key: "whatsapp-auth:0a:session" } },
  ]);
  expect(pushed).toEqual(["whatsapp:qr", "whatsapp:linked"]);
  expect(page.eventNames()).toEqual([]);
});

test("another HQ gets no keys of a pairing that began before it was chosen", async () => {
  const { requests, chooseOtherHq, operate, pair } = await setUp();
  const pairing = pair();
  await operate();
  chooseOtherHq();
  await operate("scan");
  expect(await pairing).toContain("You changed to another HQ");
  expect(requests()).toEqual([]);
});

test("the end of a replaced pairing doesn't hide the newer one from the next start", async () => {
  const { page, pair } = await setUp();
  const [first, second] = [pair(), pair()];
  await first;
  const third = pair();
  expect(await second).toContain("aborted");
  page.emit("destroyed");
  expect(await third).toContain("aborted");
});

test.each([
  ["the HQ refuses the keys", 500, ["scan"], "The disk is full."],
  ["no code is scanned", 200, Array(6).fill("next-code"), "No QR code was scanned in time."],
])("no link is reported when %s", async (_, storeStatus, actions, failure) => {
  const { pushed, operate, pair } = await setUp({ storeStatus });
  const pairing = pair();
  await operate(...actions);
  expect(await pairing).toContain(failure);
  expect(pushed.filter((channel) => channel !== "whatsapp:qr")).toEqual(["whatsapp:error"]);
});

test.each([
  ["", "can't link a real WhatsApp account"],
  ["http://127.0.0.1:1", "doesn't answer at http://127.0.0.1:1."],
])("with the stand-in at %j the pairing says why it fails", async (address, failure) => {
  const { pair } = await setUp();
  vi.stubEnv("ORVANTA_WHATSAPP_URL", address);
  expect(await pair()).toContain(failure);
});
