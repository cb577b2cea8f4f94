import type { MessageBoxOptions } from "electron";
import { describe, expect, test, vi } from "vitest";
import type { PhoneApproval, PhoneOffer } from "../../shared/account.ts";
import { FIRST_PHONE_PAUSED_MESSAGE } from "../../shared/phones.ts";
import { plainLine } from "../account/phone-approval-dialog.ts";
import { createPhoneOffers } from "../account/phone-offers.ts";
import { createRelayPairing } from "../account/relay-pairing.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { ControlPlaneError } from "../lib/failures.ts";
import { registerPhoneChannels } from "./phone-channels.ts";
import { createPageCalls } from "./testing/page-calls.ts";

const offer = (offerId: string): PhoneOffer => ({ offerId, qrPayload: offerId, expiresAt: 1 });
const scanOf = (offerId: string): PhoneApproval => ({
  approvalId: `scan of ${offerId}`,
  offerId,
  label: "Ada",
  keyEnding: "C0FFEE",
});

function open(pairingDeps: Partial<Parameters<typeof createRelayPairing>[0]> = {}) {
  const hq = {
    createPhoneOffer: vi.fn(async () => offer("new")),
    cancelPhoneOffer: vi.fn(async () => {}),
    listPhoneApprovals: async () => ({ approvals: [scanOf("old"), scanOf("new")], notices: [] }),
    decidePhoneApproval: vi.fn(async () => "done"),
  };
  // A box that the system can't close from outside.
  const button = Promise.withResolvers<number>();
  const question = vi.fn((_box: MessageBoxOptions) => button.promise);
  const onClosed = vi.fn();
  const offers = createPhoneOffers({
    hq: async () => hq as unknown as GatewayManagementClient,
    ask: question,
    onClosed,
  });
  const client = { createPairing: vi.fn(), claimPairingCredential: vi.fn() };
  const pairing = createRelayPairing({
    client,
    isLocalHqActive: async () => true,
    getChatToken: async () => "chat",
    getIssuedGateway: async () => ({ gatewayId: "hq", host: "relay.test" }),
    readAccountLabel: async () => null,
    ...pairingDeps,
  });
  const { channels, ask } = createPageCalls();
  registerPhoneChannels(channels, { offers, pairing });
  return { ask, offers, hq, client, question, press: button.resolve, onClosed };
}

describe("a phone offer", () => {
  test.each([
    ["sleep", (phones: ReturnType<typeof open>) => phones.offers.closeOn("sleep"), [["new"]]],
    ["a reload", (phones: ReturnType<typeof open>) => phones.offers.releasePage(), []],
    ["a cancel", (phones: ReturnType<typeof open>) => phones.offers.cancel("new"), []],
  ])("after %s, Allow in its open question counts as no", async (_, close, pushes) => {
    const phones = open();
    await phones.ask("phone:offerCreate");
    const confirmed = phones.ask("phone:approvalConfirm", "scan of new");
    await expect.poll(() => phones.question).toHaveBeenCalled();
    await expect(phones.ask("phone:approvalConfirm", "scan of new")).rejects.toThrow(
      "A confirm is already open.",
    );

    await close(phones);
    phones.press(1);
    expect(await confirmed).toEqual({ outcome: "stopped", label: "Ada" });
    expect(phones.hq.decidePhoneApproval.mock.calls).toEqual([["scan of new", "deny"]]);
    expect(phones.hq.cancelPhoneOffer.mock.calls).toEqual([["new"]]);
    expect(phones.onClosed.mock.calls).toEqual(pushes);
  });

  test("the newest of two holds, whichever is answered last", async () => {
    const { ask, hq, question, press } = open();
    const late = Promise.withResolvers<PhoneOffer>();
    hq.createPhoneOffer.mockReturnValueOnce(late.promise);
    const overtaken = ask("phone:offerCreate");
    await ask("phone:offerCreate");
    late.resolve(offer("old"));
    await expect(overtaken).rejects.toThrow("This code was stopped.");

    expect(await ask("phone:approvalConfirm", "scan of old")).toMatchObject({ outcome: "expired" });
    expect(question).not.toHaveBeenCalled();
    expect(hq.cancelPhoneOffer.mock.calls).toEqual([["old"]]);
    press(1);
    expect(await ask("phone:approvalConfirm", "scan of new")).toMatchObject({ outcome: "allowed" });
  });

  test("doesn't open behind a screen that was locked while it was made", async () => {
    const { ask, offers } = open();
    const making = ask("phone:offerCreate");
    offers.closeOn("lock");
    await expect(making).rejects.toThrow("This code was stopped.");
    expect(await ask("phone:approvalConfirm", "scan of new")).toMatchObject({ outcome: "expired" });
  });

  test.each([[""], ["x".repeat(257)], [7]])("refuses a malformed id", async (id) => {
    const { ask } = open();
    await expect(ask("phone:offerCancel", id)).rejects.toThrow("A offer id is required.");
    await expect(ask("phone:approvalConfirm", id)).rejects.toThrow("A approval id is required.");
  });

  test.each([
    ["a\r\n\u2028b\u2067c", "a b[hidden character]c"],
    ["😀".repeat(100), `${"😀".repeat(39)}…`],
    [{ toString: "no text" }, ""],
  ])("a phone's own words stay one short line", (label, line) => {
    expect(plainLine(label)).toBe(line);
  });
});

describe("a pairing", () => {
  test.each([
    [{ isLocalHqActive: async () => false }, "Switch to the local HQ before pairing a device"],
    [{ getChatToken: async () => null }, "HQ not running — start it before pairing a device"],
    [{ getIssuedGateway: async () => null }, "Sign in and enroll this HQ to pair a device."],
  ])("needs this computer's registered HQ", async (deps, message) => {
    const { ask } = open(deps);
    await expect(ask("pairing:getInfo")).rejects.toThrow(message);
    await expect(ask("pairing:claim", "p")).rejects.toThrow(message);
  });

  test.each([
    ["trusted_device_required", FIRST_PHONE_PAUSED_MESSAGE],
    ["forbidden", /^Could not reach the relay to provision a pairing credential: .* \(403\)/],
  ])("says why it was refused with %s", async (error, message) => {
    const { ask, client } = open();
    const refusal = new ControlPlaneError("POST /pairings", 403, JSON.stringify({ error }));
    client.createPairing.mockRejectedValue(refusal);
    await expect(ask("pairing:getInfo")).rejects.toThrow(message);
    expect(client.createPairing).toHaveBeenCalledWith("hq", "Android phone");
  });
});
