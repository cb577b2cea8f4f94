// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { StrictMode } from "react";
import { afterEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { RecoveryResult, StoreLockReason, StoreRecovery } from "../../../shared/setup.ts";
import { userSignOut } from "../../account/user-sign-out.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { SecretStoreScreen } from "./secret-store-screen.tsx";

// Replaces the real sign-in with one button that reports a session that isn't fresh. The last test
// uses it to see what the screen does with such an answer.
vi.mock("../../account/sign-in/account-gate.tsx", () => ({
  AccountGate: ({ onSignedIn }: { onSignedIn: (fresh: boolean) => void }) => (
    <button type="button" onClick={() => onSignedIn(false)}>
      The old session comes back
    </button>
  ),
}));

afterEach(cleanup);

/**
 * Installs the answers before rendering, since the screen may call the bridge as soon as it
 * mounts. StrictMode runs effects twice on mount, which would expose an unlock that is started
 * twice.
 */
async function open(
  answers: Partial<BridgeApi>,
  initial?: StoreRecovery,
  reason: StoreLockReason = "damaged",
) {
  const bridge = installFakeBridge(answers);
  const onRecovered = vi.fn(async () => {});
  const shown = (
    <SecretStoreScreen reason={reason} initialRecovery={initial} onRecovered={onRecovered} />
  );
  await act(async () => render(shown, { wrapper: StrictMode }));
  return { ...bridge, onRecovered };
}

const press = (name: string) =>
  act(async () => fireEvent.click(screen.getByRole("button", { name })));
/**
 * Reads the state of each row from the words in brackets that are meant for screen readers: "Stop
 * your HQ (done)" gives "done".
 */
const states = () =>
  screen.getAllByRole("listitem").map((row) => /\((.*)\)/.exec(row.textContent)?.[1]);
const textOf = (role: string) => screen.getByRole(role).textContent;

test("an unlock that runs is joined once, and followed to its end", async () => {
  // The test holds the promise itself, so it can look at the screen while the unlock is still
  // running.
  const result = Promise.withResolvers<RecoveryResult>();
  const secretStoreRecover = vi.fn(() => result.promise);
  const progress = { step: "start", waiting: false } as const;
  // Progress without a failure means that an unlock is under way, so the screen is expected to
  // call secretStoreRecover by itself to learn how it ends.
  const { emit, onRecovered } = await open({ secretStoreRecover }, { progress });
  expect(states()).toEqual(["done", "done", "in progress", "not started"]);
  expect(secretStoreRecover).toHaveBeenCalledOnce();

  // Only the waiting flag changes, and the status line turns from the step's label to the waiting
  // text.
  act(() => emit("onSecretStoreProgress", { ...progress, waiting: true }));
  expect(textOf("status")).toBe("Waiting for macOS secure storage");
  screen.getByRole("button", { name: "Quit" });
  await act(async () => result.resolve({ ok: true }));
  expect(onRecovered).toHaveBeenCalledOnce();
});

test("a failed unlock waits for the user, and someone else's HQ leads to a new one", async () => {
  const result = Promise.withResolvers<RecoveryResult>();
  const newHq = Promise.withResolvers<void>();
  const { calls } = await open(
    {
      secretStoreRecover: () => result.promise,
      hqUseNewHq: () => newHq.promise,
    },
    {
      progress: { step: "stop", waiting: false },
      failure: { ok: false, step: "stop", message: "It runs on." },
    },
  );
  expect(states()).toEqual(["done", "failed", "not started", "not started"]);
  // The empty list of calls proves that nothing is tried again until the user asks for it, unlike
  // in the test above.
  expect([textOf("alert"), calls]).toEqual(["It runs on.", []]);

  await press("Try again");
  // The retry shows the first step as active again; the old failure at "stop" no longer decides
  // the rows.
  expect(states()[0]).toBe("in progress");
  // This failure names no step of the list. It leads to the screen for another account instead of
  // a failed row.
  await act(async () =>
    result.resolve({ ok: false, step: "other-account", message: "Not yours." }),
  );
  screen.getByText("Not yours.");
  await press("Set up a new HQ");
  const otherWay = screen.getByRole("button", { name: "Sign in with a different account" });
  // The new HQ is still pending here, and the other way out has to wait for it.
  expect(otherWay).toHaveProperty("disabled", true);
  await act(async () => newHq.reject(new Error("No new folder.")));
  expect(textOf("alert")).toBe("No new folder.");
  // The focus must still be on the main button after the failure, so the keyboard user can try
  // again at once.
  expect(document.activeElement?.textContent).toBe("Set up a new HQ");
});

test("the sign-in opens only when the old one has ended", async () => {
  // Ending the old session fails the first time and works from then on.
  const accountSignedOut = vi.fn(async () => {}).mockRejectedValueOnce(new Error("offline"));
  await open({ accountSignedOut }, undefined, "setup_incomplete");
  await press("Sign in");
  expect(textOf("alert")).toMatch(/^orvanta could not end the old sign-in/);
  // The failed attempt must not leave the shared sign-out pending, or the next press could not
  // start one.
  expect(userSignOut.isPending).toBe(false);

  await press("Sign in");
  // The sign-in did open this time. Going back shows the explanation again, without the error of
  // the first attempt.
  await press("Back");
  expect(textOf("heading")).toBe("Sign in to finish setting up orvanta on this Mac");
  expect(screen.queryByRole("alert")).toBeNull();

  await press("Sign in");
  // A session that isn't fresh doesn't count as signing in again, so the screen returns to its
  // explanation and offers the button once more.
  await press("The old session comes back");
  screen.getByRole("button", { name: "Sign in" });
});
