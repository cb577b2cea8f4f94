// @vitest-environment happy-dom
import {
  act,
  cleanup,
  fireEvent,
  render,
  renderHook,
  screen,
  within,
} from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import type {
  AccountHqSummary,
  AnalyticsPreference,
  ControlPlaneStatus,
} from "../../../shared/account.ts";
import type {
  GatewayConnectionStatus,
  HqVersionContext,
  HqVersionStatus,
} from "../../../shared/hq.ts";
import type { HqCreated } from "../../../shared/setup.ts";
import { userSignOut } from "../../account/user-sign-out.ts";
import { tellLateChange } from "../../asking/late-changes.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { answerLost, failure, installFakeBridge } from "../../testing/fake-bridge.ts";
import { AccountCard } from "./account-card.tsx";
import { AccountHqList } from "./hq/account-hq-list.tsx";
import { GatewayRuntimeSettings } from "./hq/gateway-runtime-settings.tsx";
import { HqCard } from "./hq/hq-card.tsx";
import { HqRestartControls } from "./hq/hq-restart-controls.tsx";
import { useHqPulse } from "./hq/use-hq-pulse.ts";
import { UsageDataSetting } from "./usage-data-setting.tsx";
import { VoiceInputSettings } from "./voice-input-settings.tsx";

let sessionId: string | null = "s1";
let isLoaded = true;
vi.mock("../../account/use-account-auth.ts", () => ({
  useAccountEmail: () => "ada@example.test",
  useAccountAuth: () => ({
    isLoaded,
    isSignedIn: isLoaded,
    sessionId,
    orgId: "o1",
    signOut: () => Promise.reject(new Error("No network")),
  }),
}));

afterEach(() => {
  sessionId = "s1";
  isLoaded = true;
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const show = (card: React.ReactNode) => act(async () => render(<StrictMode>{card}</StrictMode>));
const click = (control: HTMLElement) => act(async () => fireEvent.click(control));
const account = (fields: Partial<ControlPlaneStatus>) => async () => fields as ControlPlaneStatus;

test("after a failed sign-out the main process has the account again", async () => {
  const { calls } = installFakeBridge({ accountSignedOut: async () => {} });
  await show(<AccountCard />);
  await click(screen.getByRole("button", { name: "Sign out" }));
  expect(screen.getByRole("alert").textContent).toBe("We could not sign you out. Try again.");
  expect(calls).toEqual([
    ["accountSignedOut"],
    ["accountSignedIn", "ada@example.test", false, { sessionId: "s1", orgId: "o1" }],
  ]);
  expect(userSignOut.isPending).toBe(false);
});

test("a typed name outlasts the late label and a refusal; a blank one gives way", async () => {
  const label = Promise.withResolvers<string>();
  installFakeBridge({
    controlPlaneStatus: account({ enrolled: true, hqId: "attic" }),
    hqLabel: () => label.promise,
    hqRename: () => Promise.reject(new Error("Enrol this HQ first.")),
  });
  await show(<HqCard />);
  const field = screen.getByLabelText<HTMLInputElement>("Name of this HQ");
  fireEvent.change(field, { target: { value: "Studio" } });
  await act(async () => label.resolve("Attic"));
  await click(screen.getByRole("button", { name: "Save" }));
  screen.getByText("Enrol this HQ first.");
  expect(field.value).toBe("Studio");

  fireEvent.change(field, { target: { value: "  " } });
  fireEvent.blur(field);
  expect(field.value).toBe("Attic");
  expect(screen.getByRole("button", { name: "Save" })).toHaveProperty("disabled", true);
});

test("a name that can't be saved can't be typed", async () => {
  installFakeBridge({
    controlPlaneStatus: account({ enrolled: false }),
    hqLabel: async () => "Attic",
  });
  await show(<HqCard />);
  const field = screen.getByLabelText<HTMLInputElement>("Name of this HQ");
  expect(field.value).toBe("Attic");
  expect(field.disabled).toBe(true);
});

test("what the account says of this HQ is read for whoever signs in while it is shown", async () => {
  sessionId = null;
  installFakeBridge({
    hqRemovedFromAccount: async () => sessionId !== null,
    hqLabel: async () => (sessionId === null ? "This Mac" : "Studio"),
  });
  const { rerender } = render(<HqCard />);
  await act(async () => {});
  expect(screen.queryByText("This HQ was removed from your account.")).toBeNull();
  sessionId = "s2";
  await act(async () => rerender(<HqCard />));
  screen.getByText("This HQ was removed from your account.");
  expect(screen.getByLabelText<HTMLInputElement>("Name of this HQ").value).toBe("Studio");
});

test("how the set-up of remote access ended is told to whoever has left its card", async () => {
  let created = Promise.withResolvers<HqCreated>();
  let [enrolled, itemExists] = [false, false];
  installFakeBridge({
    controlPlaneStatus: async () => ({ enrolled }) as ControlPlaneStatus,
    hqAccountGateways: async () => [],
    hqKeychainItemExists: async () => itemExists,
    hqCreate: () => created.promise,
  });
  const setUpAndLeave = async () => {
    await show(<HqCard />);
    await click(screen.getByRole("button", { name: "Set up remote access" }));
    screen.getByText("Setting up your HQ. Keep this window open.");
    cleanup();
  };
  await setUpAndLeave();
  // The set-up that runs has made one.
  itemExists = true;
  await show(<HqCard />);
  await click(screen.getByRole("button", { name: "Set up remote access" }));
  screen.getByRole("button", { name: "Set up my HQ" });
  await act(async () => created.reject(new Error("No network")));
  cleanup();
  itemExists = false;
  const { toast, dismiss } = useUndoToastStore.getState();
  expect(toast?.message).toBe("Remote access could not be set up: No network");
  dismiss();

  created = Promise.withResolvers();
  await setUpAndLeave();
  await show(<HqCard />);
  screen.getByText(/not set up for remote access yet/);
  enrolled = true;
  await act(async () => created.resolve({} as HqCreated));
  expect(screen.queryByText(/not set up for remote access yet/)).toBeNull();
});

test("the HQ's name comes into view with the keyboard once remote access is set up, not before", async () => {
  const scroll = vi.spyOn(Element.prototype, "scrollIntoView").mockReturnValue();
  const created = Promise.withResolvers<HqCreated>();
  let enrolled = false;
  installFakeBridge({
    controlPlaneStatus: async () => ({ enrolled }) as ControlPlaneStatus,
    hqAccountGateways: async () => [],
    hqKeychainItemExists: async () => false,
    hqCreate: () => created.promise,
  });
  await show(<HqCard />);
  await click(screen.getByRole("button", { name: "Set up remote access" }));
  expect(scroll).not.toHaveBeenCalled();
  enrolled = true;
  await act(async () => created.resolve({} as HqCreated));
  const name = screen.getByLabelText("Name of this HQ");
  expect([document.activeElement, scroll.mock.contexts]).toEqual([name, [name]]);
});

test.each([
  ["local", true],
  ["relay", false],
])("with a %s HQ, whether the crewlet is said to run on this Mac: %s", async (mode, isHere) => {
  installFakeBridge({
    gatewayConnectionGet: async () => ({ profile: { mode } }) as GatewayConnectionStatus,
  });
  await show(<HqCard />);
  expect(screen.queryByText(/runs your crewlet on this Mac/) !== null).toBe(isHere);
  expect(screen.queryByText(/connected to a remote HQ/) === null).toBe(isHere);
});

const Restart = () => <HqRestartControls pulse={useHqPulse()} />;

test("whoever comes back sees a restart run, and is told why it failed", async () => {
  const restarted = Promise.withResolvers<void>();
  installFakeBridge({
    gatewayGetHqVersion: async () => ({ hqId: "attic", canRestart: true }) as HqVersionContext,
    gatewayRestart: () => restarted.promise,
  });
  await show(<Restart />);
  await click(screen.getByRole("button", { name: "Restart HQ" }));
  await click(within(screen.getByRole("dialog")).getByRole("button", { name: "Restart HQ" }));
  cleanup();
  await show(<Restart />);
  expect(screen.getByRole("button", { name: "Restarting..." })).toHaveProperty("disabled", true);
  await act(async () => restarted.reject(new Error("It is still running.")));
  expect(screen.getByRole("button", { name: "Restart HQ" })).toHaveProperty("disabled", false);
  expect(useUndoToastStore.getState().toast?.message).toBe(
    "The HQ could not be restarted: It is still running.",
  );
});

const ATTIC = {
  hqId: "attic",
  displayName: "Attic",
  canRestart: true,
  startedAt: "2026-01-01T00:00:00Z",
} as HqVersionContext;

async function showRestart(first: Partial<HqVersionContext> = {}) {
  const gatewayGetHqVersion = vi.fn(async () => ({ ...ATTIC, ...first }));
  const gatewayRestart = vi.fn(async () => {});
  const { emit } = installFakeBridge({ gatewayGetHqVersion, gatewayRestart });
  await show(<Restart />);
  const ask = () => click(screen.getByRole("button", { name: "Restart HQ" }));
  return {
    gatewayGetHqVersion,
    gatewayRestart,
    ask,
    async restart() {
      await ask();
      await click(within(screen.getByRole("dialog")).getByRole("button", { name: "Restart HQ" }));
    },
    async read(change: Partial<HqVersionContext>) {
      gatewayGetHqVersion.mockResolvedValue({ ...ATTIC, ...change });
      await act(async () => emit("gatewayOnStatus", "healthy"));
    },
  };
}

test.each([{ hqId: "cellar" }, { canRestart: false }])(
  "the question whether to restart closes for good once the HQ reads %j",
  async (change) => {
    const { ask, read } = await showRestart();
    await ask();
    await read({});
    screen.getByRole("dialog", { name: "Restart Attic?" });
    await read(change);
    await read({});
    expect(screen.queryByRole("dialog")).toBeNull();
  },
);

test("why a restart failed is said until it is tried again, or the HQ is back", async () => {
  const { gatewayRestart, restart, read } = await showRestart();
  gatewayRestart.mockRejectedValueOnce(failure("The local HQ target changed."));
  await restart();
  expect(gatewayRestart.mock.calls).toEqual([["attic"]]);
  await read({});
  screen.getByText("The local HQ target changed.");

  gatewayRestart.mockRejectedValueOnce(failure("The HQ does not answer yet.", "hqHangs"));
  await restart();
  screen.getByText("The HQ does not answer yet.");
  await read({});
  expect(screen.queryByRole("alert")).toBeNull();

  await restart();
  screen.getByText("HQ restarted.");
});

test("an HQ whose version could not be verified stays so while it tells none", async () => {
  const { read } = await showRestart();
  for (const version of [{ relation: "unknown" } as HqVersionStatus, null]) {
    await read({ version });
    screen.getByText(/HQ version could not be verified/);
  }
});

test("the HQ's details are read only while they can be seen, and never go back in time", async () => {
  vi.useFakeTimers();
  const reads: PromiseWithResolvers<HqVersionContext>[] = [];
  installFakeBridge({
    gatewayGetHqVersion: () => {
      const read = Promise.withResolvers<HqVersionContext>();
      reads.push(read);
      return read.promise;
    },
  });
  const hide = (hidden: boolean) => {
    vi.spyOn(document, "hidden", "get").mockReturnValue(hidden);
    document.dispatchEvent(new Event("visibilitychange"));
  };
  const { result, unmount } = renderHook(useHqPulse);
  vi.advanceTimersByTime(10_000);
  await act(async () => reads[1]?.resolve({ relay: "connected" } as HqVersionContext));
  await act(async () => reads[0]?.resolve({ relay: "connecting" } as HqVersionContext));
  expect(result.current.context?.relay).toBe("connected");

  hide(true);
  vi.advanceTimersByTime(60_000);
  expect(reads).toHaveLength(2);
  hide(false);
  unmount();
  vi.advanceTimersByTime(60_000);
  expect(reads).toHaveLength(3);
});

test("while the account's service is silent nobody who is signed in is told to sign in", async () => {
  const refusal = failure("Sign in to manage your account HQs.", "signedOut");
  installFakeBridge({ hqAccountGateways: () => Promise.reject(refusal) });
  await show(<AccountHqList />);
  screen.getByText("Could not load your account HQs. Try again.");
  cleanup();
  isLoaded = false;
  await show(<AccountHqList />);
  screen.getByText("Checking your account…");
  expect(screen.queryByText(/^Sign in/)).toBeNull();
});

test("an HQ that has left the account already counts as removed", async () => {
  useUndoToastStore.getState().dismiss();
  const attic = { gatewayId: "attic", displayName: "Attic", status: "active" } as AccountHqSummary;
  installFakeBridge({
    hqAccountGateways: vi
      .fn(async (): Promise<AccountHqSummary[]> => [])
      .mockResolvedValueOnce([attic]),
    hqRemoveFromAccount: () => Promise.reject(new Error("This HQ is no longer available.")),
  });
  render(<AccountHqList />);
  await click(await screen.findByRole("button", { name: "Remove from account" }));
  await screen.findByText("No other HQs on your account.");
  screen.getByText("HQ removed from your account.");
  expect(useUndoToastStore.getState().toast).toBeNull();
});

test("from a remote HQ the way leads back, whatever an older check still says", async () => {
  const remote = {
    profile: { mode: "relay" },
    health: "unhealthy",
    issue: { kind: "repair_required", message: "Refused." },
  } as GatewayConnectionStatus;
  const gatewayConnectionGet = vi.fn(async () => remote);
  const { emit } = installFakeBridge({
    gatewayConnectionGet,
    gatewayConnectionUseLocal: async () =>
      ({ profile: { mode: "local" }, health: "healthy" }) as GatewayConnectionStatus,
  });
  await show(<GatewayRuntimeSettings />);
  screen.getByText("Existing HQ - reconnect required");

  const older = Promise.withResolvers<GatewayConnectionStatus>();
  gatewayConnectionGet.mockReturnValue(older.promise);
  act(() => emit("gatewayOnStatus", "unhealthy"));
  await click(screen.getByRole("button", { name: "Use this computer" }));
  await act(async () => older.resolve(remote));
  screen.getByText("This computer - healthy");
});

test("why this computer's HQ could not be chosen stays said while the HQ in use is there", async () => {
  vi.useFakeTimers();
  const reason = "The HQ does not answer yet. Try again.";
  installFakeBridge({
    gatewayConnectionGet: async () =>
      ({ profile: { mode: "relay" }, health: "healthy" }) as GatewayConnectionStatus,
    gatewayConnectionUseLocal: () => Promise.reject(new Error(reason)),
  });
  await show(<GatewayRuntimeSettings />);
  await click(screen.getByRole("button", { name: "Use this computer" }));
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(screen.getByRole("alert").textContent).toBe(reason);
});

test.each([
  ["pt-BR", "Brazilian Portuguese"],
  ["x-", "x-"],
])("the stored language %j is offered as %j until another is stored", async (code, name) => {
  installFakeBridge({ speechGetLanguage: async () => code, speechSetLanguage: async () => "fr" });
  await show(<VoiceInputSettings />);
  const select = screen.getByLabelText<HTMLSelectElement>("Language");
  expect(screen.getAllByRole("option").at(-1)?.textContent).toBe(name);
  await act(async () => fireEvent.change(select, { target: { value: "de" } }));
  expect(select.value).toBe("fr");
  expect(screen.queryByText(name)).toBeNull();
});

test("a change that ends after its page was left and opened again shows there", async () => {
  let stored = "en";
  const saved = Promise.withResolvers<void>();
  installFakeBridge({
    speechGetLanguage: async () => stored,
    speechSetLanguage: () => saved.promise.then(() => (stored = "de")),
  });
  await show(<VoiceInputSettings />);
  const select = () => screen.getByLabelText<HTMLSelectElement>("Language");
  await act(async () => fireEvent.change(select(), { target: { value: "de" } }));
  cleanup();
  await show(<VoiceInputSettings />);
  expect(select().value).toBe("en");
  await act(async () => saved.resolve());
  expect(select().value).toBe("de");
});

test("a change of which the HQ tells late that it was made is shown", async () => {
  vi.useFakeTimers();
  const speechGetLanguage = vi.fn().mockResolvedValue("en");
  installFakeBridge({ speechGetLanguage, speechSetLanguage: () => Promise.reject(answerLost()) });
  await show(<VoiceInputSettings />);
  const select = screen.getByLabelText<HTMLSelectElement>("Language");
  speechGetLanguage.mockRejectedValue(new Error("HQ is not reachable."));
  await act(async () => fireEvent.change(select, { target: { value: "de" } }));
  await act(() => vi.advanceTimersByTimeAsync(5000));
  speechGetLanguage.mockResolvedValue("de");
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  expect([select.value, select.disabled]).toEqual(["de", false]);
});

test("what could not be read while the HQ was away is read when it is back", async () => {
  const speechGetLanguage = vi.fn().mockRejectedValue(new Error("HQ is not reachable."));
  const { emit } = installFakeBridge({ speechGetLanguage });
  await show(<VoiceInputSettings />);
  screen.getByText("HQ is not reachable.");
  speechGetLanguage.mockResolvedValue("de");
  await act(async () => emit("gatewayOnStatus", "unhealthy"));
  screen.getByText("HQ is not reachable.");
  await act(async () => emit("gatewayOnStatus", "healthy"));
  expect(screen.getByLabelText<HTMLSelectElement>("Language").value).toBe("de");
});

test.each([
  { signedIn: false, available: true },
  { signedIn: true, available: false },
])("with %j there is no word of usage data", async ({ signedIn, available }) => {
  installFakeBridge({
    controlPlaneStatus: account({ signedIn }),
    analyticsGetPreference: async () => ({ enabled: true, available }),
  });
  await show(<UsageDataSetting />);
  expect(screen.queryByText("Usage data")).toBeNull();
});

test("usage data can't be switched before it was read, and goes back after a refusal", async () => {
  const analyticsGetPreference = vi.fn().mockRejectedValue(new Error("No network"));
  const saved = Promise.withResolvers<boolean>();
  installFakeBridge({
    controlPlaneStatus: account({ signedIn: true }),
    analyticsGetPreference,
    analyticsSetEnabled: () => saved.promise,
  });
  const box = () => screen.getByLabelText<HTMLInputElement>("Share usage data");
  await show(<UsageDataSetting />);
  screen.getByText("Could not load this setting.");
  expect(box().disabled).toBe(true);

  const read = Promise.withResolvers<AnalyticsPreference>();
  analyticsGetPreference.mockReturnValue(read.promise);
  await click(screen.getByRole("button", { name: "Try again" }));
  expect(box().disabled).toBe(true);
  await act(async () => read.resolve({ enabled: true, available: true }));
  await click(box());
  // The account may tell the new value before the save has ended.
  analyticsGetPreference.mockResolvedValueOnce({ enabled: false, available: true });
  await act(async () => tellLateChange());
  expect(box()).toMatchObject({ checked: false, disabled: true });
  analyticsGetPreference.mockResolvedValueOnce({ enabled: true, available: true });
  await act(async () => tellLateChange());
  await act(async () => saved.reject(new Error("No network")));
  screen.getByText("Could not save. Try again.");
  expect(box()).toMatchObject({ checked: true, disabled: false });
});
