// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { CreationFailureKind } from "../../../shared/failure-kinds.ts";
import { HQ_CREATION_FAILURE } from "../../../shared/hq-creation-failure.ts";
import type { HqCreated } from "../../../shared/setup.ts";
import { type FakeBridge, failure, installFakeBridge } from "../../testing/fake-bridge.ts";
import { HqStep } from "./hq-step.tsx";

let creation: PromiseWithResolvers<HqCreated>;
let bridge: FakeBridge;
const onEnd = vi.fn();
const called = (method: string) => bridge.calls.filter(([name]) => name === method);
const press = (name: string) =>
  act(async () => fireEvent.click(screen.getByRole("button", { name })));
const fail = (kind: CreationFailureKind) =>
  act(async () => creation.reject(failure(HQ_CREATION_FAILURE[kind], kind)));

async function open(answers: Partial<BridgeApi> = {}, otherAccount = false) {
  bridge = installFakeBridge({
    hqAccountGateways: async () => [],
    hqKeychainItemExists: async () => false,
    hqCreate: () => {
      creation = Promise.withResolvers();
      return creation.promise;
    },
    hqRename: async () => {},
    analyticsTrack: async () => {},
    ...answers,
  });
  await act(async () =>
    render(
      <StrictMode>
        <HqStep otherAccount={otherAccount} onEnd={onEnd} onEditConnection={() => {}} />
      </StrictMode>,
    ),
  );
}

beforeEach(() => onEnd.mockClear());
afterEach(cleanup);

test("an account without HQs gets one at once, with a name of the user's choice", async () => {
  const hqRename = vi.fn(async () => {}).mockRejectedValueOnce(new Error("no network"));
  await open({ hqRename });
  expect(called("hqCreate")).toHaveLength(1);
  act(() => bridge.emit("onHqCreateProgress", { stage: "start", state: "done" }));
  expect(screen.getByRole("img", { name: "Done" }).closest("li")?.textContent).toBe(
    "Start the HQ on this Mac",
  );

  await act(async () => creation.resolve({ hqId: "id", displayName: "Studio Mac" }));
  const name = screen.getByLabelText<HTMLInputElement>("Name of this HQ");
  expect(name.value).toBe("Studio Mac");
  fireEvent.change(name, { target: { value: " Attic Mac " } });
  name.blur();
  await press("Continue");
  expect(screen.getByRole("alert").textContent).toBe("no network");
  expect(document.activeElement).toBe(name);
  fireEvent.change(name, { target: { value: "Studio Mac" } });
  await press("Continue");
  expect(called("hqRename")).toEqual([
    ["hqRename", "Attic Mac"],
    ["hqRename", "Studio Mac"],
  ]);
  expect(onEnd).toHaveBeenCalledWith("done");
});

test("nothing starts before the user knows of the keychain, or of the account's other HQs", async () => {
  await open({ hqKeychainItemExists: async () => true });
  expect(called("hqCreate")).toEqual([]);
  await press("Set up my HQ");
  expect(called("hqCreate")).toHaveLength(1);
  cleanup();

  const other = { displayName: " ", hqVersion: null, status: "active", createdAt: 0 };
  await open({ hqAccountGateways: async () => [{ gatewayId: "7c9e6679-1", ...other }] });
  expect(screen.getByRole("heading").textContent).toBe("Your account already has an HQ");
  expect(screen.getByRole("listitem").textContent).toBe("HQ 7c9e6679");
  expect(called("hqCreate")).toEqual([]);
});

test("a trusted phone gets a code to scan and a key to compare", async () => {
  await open();
  const approval = {
    approvalId: "approval-1",
    approvalExpiresAt: Date.now() - 5000,
    fingerprint: "9f3ab2c4d5e6f7a8",
  };
  await act(async () =>
    bridge.emit("onHqCreateProgress", { stage: "register", state: "running", approval }),
  );
  expect(screen.getByRole("img", { name: /^HQ key 9 f 3 a/ }).textContent).toBe(
    "9F3A B2C4 D5E6 F7A8",
  );
  expect(screen.getByText("This code expires in 0:00.")).toBeTruthy();
  expect(await screen.findByAltText("Approval QR code for your trusted phone")).toBeTruthy();
});

test("a failure says what helps, and is counted once", async () => {
  await open({ hqReset: async () => false });
  act(() => bridge.emit("onHqCreateProgress", { stage: "register", state: "running" }));
  await fail("approvalDenied");
  expect(screen.getByText("Click Try again to ask your phone again.")).toBeTruthy();
  await press("Try again");
  await fail("approvalDenied");
  expect(called("analyticsTrack")).toHaveLength(1);

  await press("Try again");
  await fail("idTaken");
  expect(screen.getByRole("heading").textContent).toBe("We could not register your HQ");
  // Both buttons that the sentence names.
  screen.getByRole("button", { name: "Try again" });
  await press("Reset HQ…");
  expect(called("hqReset")).toHaveLength(1);
  cleanup();

  await open();
  act(() => bridge.emit("onHqCreateProgress", { stage: "start", state: "running" }));
  const portTaken = failure("Another program uses port 4760 on this Mac.", "hqUnreachable");
  await act(async () => creation.reject(portTaken));
  expect(screen.getByRole("heading").textContent).toBe("Your HQ did not start");
  expect(screen.getByText(/Nothing is lost/)).toBeTruthy();
});

test("the HQ of another account is left alone, and whoever mistook the account can leave it", async () => {
  const newHq = Promise.withResolvers<void>();
  await open({ accountSignedOut: async () => {}, hqUseNewHq: () => newHq.promise }, true);
  expect(screen.getByRole("alert").textContent).toContain("belongs to a different orvanta account");
  // It would only fail again.
  expect(screen.queryByRole("button", { name: "Try again" })).toBeNull();
  expect(called("hqCreate")).toEqual([]);
  await press("Set up a new HQ");
  await press("Sign out");
  expect(called("accountSignedOut")).toEqual([]);
  await act(async () => newHq.reject(new Error("No new folder.")));
  await press("Sign out");
  expect(called("accountSignedOut")).toHaveLength(1);
});

test("whoever has an HQ on this computer already gets no other one", async () => {
  await open({ hqReturn: async () => true });
  expect(screen.getByText("Checking your account…")).toBeTruthy();
  expect(called("hqCreate")).toEqual([]);
});

test("whose sign-in has ended signs in again", async () => {
  await open({ accountSignedOut: async () => {} });
  await fail("signedOut");
  await press("Sign in again");
  expect(called("accountSignedOut")).toHaveLength(1);
});
