// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PhoneApproval, PhoneApprovalOutcome, PhoneOffer } from "../../../shared/account.ts";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { failure, installFakeBridge } from "../../testing/fake-bridge.ts";
import { PhoneStep } from "./phone-step.tsx";

const onEnd = vi.fn();
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const press = (name: string) =>
  act(async () => fireEvent.click(screen.getByRole("button", { name })));
const offer = (): PhoneOffer => ({ offerId: "o", qrPayload: "o", expiresAt: Date.now() + 61_000 });
const offline = new Error("offline");

async function open(answers: Partial<BridgeApi> = {}) {
  const { calls } = installFakeBridge({
    signersActiveCount: async () => 0,
    phoneOfferCreate: async () => offer(),
    phoneApprovalsList: async () => ({ approvals: [], notices: [] }),
    ...answers,
  });
  await act(async () => render(<PhoneStep onEnd={onEnd} />));
  return { cancelled: () => calls.filter(([name]) => name === "phoneOfferCancel").length };
}

beforeEach(() => {
  onEnd.mockClear();
  vi.useFakeTimers();
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("a code counts down, runs out and is taken back", async () => {
  const { cancelled } = await open();
  screen.getByText("This code works for 1:01.");
  await pass(61_000);
  screen.getByText("This code expired");
  expect(cancelled()).toBe(1);
  await press("Show a new code");
  screen.getByText("This code works for 1:01.");
});

test.each([-11, 11])("a code works with a clock that is %i minutes off", async (minutes) => {
  const expiresAt = Date.now() + (5 - minutes) * 60_000;
  await open({ phoneOfferCreate: async () => ({ ...offer(), expiresAt }) });
  screen.getByText("This code works for 5:00.");
  await pass(5 * 60_000);
  screen.getByText("This code expired");
});

test("a code that comes after the step was left is taken back", async () => {
  const late = Promise.withResolvers<PhoneOffer>();
  const { cancelled } = await open({ phoneOfferCreate: () => late.promise });
  cleanup();
  late.resolve(offer());
  await pass(0);
  expect(cancelled()).toBe(1);
  expect(vi.getTimerCount()).toBe(0);
});

test("a phone that was trusted elsewhere is heard of, also after a failed look", async () => {
  const notices = [{ label: "", approvedOn: "Attic" }];
  const phoneApprovalsList = vi.fn(async () => ({ approvals: [], notices }));
  await open({ phoneApprovalsList: phoneApprovalsList.mockRejectedValueOnce(offline) });
  await pass(4000);
  screen.getByText("Your phone now manages this account (approved on Attic).");
  await press("Continue");
  expect(onEnd.mock.calls).toEqual([["done"]]);
});

test.each([
  ["was added", 1, "Allowed. Your phone now manages this account."],
  ["was not added", 0, "HQ did not answer."],
])("a phone whose answer was lost %s", async (_case, phones, text) => {
  const approval = { approvalId: "a", offerId: "o", label: "", keyEnding: "" };
  await open({
    signersActiveCount: vi.fn(async () => phones).mockResolvedValueOnce(0),
    phoneApprovalsList: async () => ({ approvals: [approval], notices: [] }),
    phoneApprovalConfirm: async () => {
      throw failure("HQ did not answer.", "hqAnswerLost");
    },
  });
  await pass(4000);
  screen.getByText(text);
});

test("a phone that connects as it scans the code waits for the user's answer about it", async () => {
  const answer = Promise.withResolvers<PhoneApprovalOutcome>();
  const approvals: PhoneApproval[] = [];
  const { cancelled } = await open({
    phoneApprovalsList: async () => ({ approvals, notices: [] }),
    phoneApprovalConfirm: () => answer.promise,
    devicesList: async () =>
      approvals.map(() => ({ id: "d", label: "", clientKind: "mobile", status: "active" })),
  });
  await pass(2500);
  approvals.push({ approvalId: "a", offerId: "o", label: "", keyEnding: "" });
  await pass(10_000);
  screen.getByText(/^Your phone scanned this code/);
  expect(cancelled()).toBe(0);
  answer.resolve({ outcome: "allowed", label: "" });
  await pass(0);
  screen.getByText("Allowed. Your phone now manages this account.");
});

test.each<Partial<BridgeApi>>([
  { phoneOfferCreate: async () => null },
  { phoneApprovalsList: async () => null },
])("an HQ that can't add phones says so, and the step counts as skipped", async (answers) => {
  await open(answers);
  await pass(2000);
  screen.getByText(/^Adding a first phone is off for now/);
  await press("Continue");
  expect(onEnd.mock.calls).toEqual([["skipped"]]);
});

test("a failed count is tried again; the account's phone then connects and moves the step on", async () => {
  await open({
    signersActiveCount: vi.fn(async () => 1).mockRejectedValueOnce(offline),
    hqLabel: async () => "Attic",
    devicesList: async () => [{ id: "d", label: "", clientKind: "mobile", status: "active" }],
  });
  expect(screen.queryByText("Add your iPhone")).toBeNull();
  await press("Try again");
  screen.getByText("Select this HQ: Attic.");
  await pass(3000);
  screen.getByText(/^Your iPhone joined at/);
  await pass(3000);
  expect(onEnd).toHaveBeenCalled();
  await press("Continue");
  expect(onEnd.mock.calls).toEqual([["done"]]);
});
