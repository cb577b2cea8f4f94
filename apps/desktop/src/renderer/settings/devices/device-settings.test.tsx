// @vitest-environment happy-dom
import {
  createMemoryHistory,
  createRootRoute,
  createRouter,
  RouterProvider,
} from "@tanstack/react-router";
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { ControlPlaneStatus, PairingCheck } from "../../../shared/account.ts";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import { resetHqStores } from "../../lib/hq-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { DeviceSettings } from "./device-settings.tsx";

// Vitest lifts this above the imports, so the components get the fake hook. With `isLoaded` true,
// a signed-out status leads to the sign-in link and not to the line about checking the account.
vi.mock("../../account/use-account-auth.ts", () => ({
  useAccountAuth: () => ({ isLoaded: true, userId: "ada" }),
}));

/**
 * Moves the fake clock inside `act`, so promises that settle on the way and the renders they cause
 * are done before the next line. `pass(0)` just lets pending answers arrive.
 */
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));
const click = (button: HTMLElement) => act(async () => fireEvent.click(button));
const press = (name: string) => click(screen.getByRole("button", { name }));
const offline = new Error("offline");
/**
 * Builds a bridge answer for an enrolled, signed-in HQ; a test names only the fields that differ.
 */
const status = (changes: Partial<ControlPlaneStatus>) => async () => ({
  signedIn: true,
  enrolled: true,
  hqId: "7c9e6679-7425",
  displayName: null,
  email: null,
  relayHost: null,
  ...changes,
});

/**
 * Renders the page over a fake bridge. `answers` is spread last, so a test's own answers win over
 * the defaults.
 */
async function open(answers: Partial<BridgeApi>) {
  resetHqStores();
  installFakeBridge({
    controlPlaneStatus: status({}),
    signersActiveCount: async () => 1,
    devicesList: async () => [],
    // The expiry is counted from the moment of the call, not from the start of the test. 2500 ms
    // leaves room for one check at 2000 ms and a last one 500 ms later.
    pairingGetInfo: async () => ({
      kind: "pending",
      pairingId: "p",
      approvalId: "a",
      approvalExpiresAt: Date.now() + 2500,
    }),
    ...answers,
  });
  const router = createRouter({
    routeTree: createRootRoute({ component: DeviceSettings }),
    history: createMemoryHistory(),
  });
  await act(async () => render(<RouterProvider router={router as never} />));
  await pass(0);
}

beforeEach(() => vi.useFakeTimers());
// Unmounting comes first, while the clock is still the fake one, so that the page clears its
// timers on the clock that set them.
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

test("what could not be read is not taken for nothing", async () => {
  const devices = [{ id: "w", label: " ", clientKind: "web" }];
  await open({
    signersActiveCount: vi.fn(async () => 0).mockRejectedValueOnce(offline),
    devicesList: vi.fn(async () => devices).mockRejectedValueOnce(offline),
  });
  // The first eight characters of the id stand in for a missing name.
  screen.getByText("HQ ready: 7c9e6679");
  // Both first reads failed, so neither an empty list nor a trusted phone may be claimed. After
  // the retries the count is 0, which brings the offer, and the blank label falls back to the
  // client kind.
  expect(screen.queryByText(/No devices paired yet|No QR code needed/)).toBeNull();
  for (const retry of screen.getAllByRole("button", { name: "Try again" })) await click(retry);
  screen.getByRole("button", { name: "Add your phone" });
  screen.getByRole("button", { name: "Revoke Web browser" });
});

// Without enrolment the setup link shows twice, in the Android row and in the remote access card,
// and links do not count as buttons. Signed out, the Android row still offers its code, since it
// looks at `enrolled` alone.
test.each([
  [{ enrolled: false }, "Set up remote access in Settings > General.", 2, []],
  [{ signedIn: false }, "Sign in to change remote access.", 1, ["Show QR code"]],
])("with %o it says what is missing", async (changes, text, times, buttons) => {
  await open({ controlPlaneStatus: status(changes) });
  expect(screen.getAllByText(text)).toHaveLength(times);
  expect(screen.queryAllByRole("button").map(({ textContent }) => textContent)).toEqual(buttons);
});

// The status itself says enrolled here; the separate removal answer overrides it.
test("an HQ that was removed from the account offers no code that leads nowhere", async () => {
  await open({ hqRemovedFromAccount: async () => true });
  expect(screen.queryAllByRole("button")).toEqual([]);
  expect(screen.queryByText(/HQ ready/)).toBeNull();
});

test.each(["pending", "gone"] as const)(
  "an approval outlasts a failed check, and has expired when its last one says %s",
  async (kind) => {
    // The check at 2000 ms rejects and its message is shown. The next wait is the smaller of 2000
    // and the 500 ms left, so the last check falls on the expiry. Both answers then end as
    // expired, `gone` too, because the time left is 0. The ten further seconds prove that no third
    // check follows.
    const pairingClaim = vi.fn(async () => ({ kind })).mockRejectedValueOnce(offline);
    await open({ pairingClaim });
    await press("Show QR code");
    await pass(2000);
    expect(screen.getByRole("alert").textContent).toBe("offline");
    await pass(500);
    screen.getByText("The approval code expired. Select Show QR code to try again.");
    screen.getByText(/^No devices paired yet\./);
    await pass(10_000);
    expect(pairingClaim).toHaveBeenCalledTimes(2);
  },
);

test("a phone that was paired here is read anew, and what can't be read again stays", async () => {
  const devicesList = vi.fn(async () => [{ id: "p", label: "Pixel", clientKind: "mobile" }]);
  devicesList.mockResolvedValueOnce([]);
  const info = { host: "h", mgmtToken: "t", chatToken: "t", relayCredential: "r", pairingId: "p" };
  await open({
    devicesList,
    signersActiveCount: vi
      .fn((): Promise<number> => Promise.reject(offline))
      .mockResolvedValueOnce(1),
    pairingGetInfo: async () => ({ kind: "ready", info: { ...info, mode: "relay", secure: true } }),
  });
  await press("Show QR code");
  await pass(0);
  screen.getByRole("button", { name: "Revoke Pixel" });
  screen.getByText(/No QR code needed/);
});

test("a phone that finds the HQ through the account appears while one watches", async () => {
  const devicesList = vi.fn(async () => [{ id: "p", label: "Ada’s iPhone", clientKind: "mobile" }]);
  // First read empty, second one missed, third one with the phone. After the miss the page must
  // still show the empty list and not a failure.
  devicesList.mockResolvedValueOnce([]).mockRejectedValueOnce(offline);
  await open({ devicesList });
  await pass(10_000);
  screen.getByText(/^No devices paired yet\./);
  await pass(10_000);
  screen.getByRole("button", { name: "Revoke Ada’s iPhone" });
});

test("a refused revoke keeps the row; one that works ends the pairing, whatever comes late", async () => {
  // Holds the claim open, so its answer can arrive after the revoke.
  const late = Promise.withResolvers<PairingCheck>();
  await open({
    pairingClaim: () => late.promise,
    devicesRevoke: vi.fn(async () => {}).mockRejectedValueOnce(offline),
  });
  await press("Show QR code");
  await pass(2000);
  // The account lists nothing here; this row comes from the pairing on screen. The first revoke
  // rejects and leaves it, the second removes it and sets the phase to `idle`.
  await press("Revoke Phone");
  expect(screen.getByRole("alert").textContent).toBe("offline");
  await press("Revoke Phone");
  // By now the phase has moved on, so `isCurrent` is false and the answer is dropped. Otherwise
  // `pending` would bring the approval code back.
  late.resolve({ kind: "pending" });
  await pass(0);
  screen.getByRole("button", { name: "Show QR code" });
  screen.getByText(/^No devices paired yet\./);
});

test("with a remote HQ in use every phone waits for the local one", async () => {
  await open({
    // A count of 0 would normally bring the button for the first phone, so its absence below is
    // due to the remote HQ.
    signersActiveCount: async () => 0,
    gatewayConnectionGet: async () => ({
      profile: { mode: "relay" },
      hasRemoteSecrets: true,
      health: "healthy",
    }),
  });
  screen.getByText(/switch to this computer's HQ before adding your phone/);
  screen.getByText(/switch to this computer's HQ before pairing a phone/);
  expect(screen.queryByRole("button", { name: /Add your phone|Show QR code/ })).toBeNull();
});
