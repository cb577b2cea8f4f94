// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { useState } from "react";
import { afterEach, expect, test, vi } from "vitest";
import type { GatewayConnectionStatus } from "../../shared/hq.ts";
import { AccountContext, SIGNED_OUT } from "../account/use-account-auth.ts";
import { PHONE_ADDED_KEY } from "../account/user-memory.ts";
import { failure, installFakeBridge } from "../testing/fake-bridge.ts";
import { Button } from "../ui/button.tsx";
import { EMPTY_FACTS } from "./setup-steps.ts";
import { SetupWizard } from "./setup-wizard.tsx";

/** Like the real one it has nothing more to show once somebody has signed in. */
vi.mock("../account/sign-in/account-gate.tsx", () => ({
  AccountGate({ onSignedIn }: { onSignedIn: (fresh: boolean) => void }) {
    const [isDone, setDone] = useState(false);
    const signIn = () => {
      setDone(true);
      onSignedIn(true);
    };
    return !isDone && <Button onClick={signIn}>Sign in</Button>;
  },
}));

afterEach(cleanup);

const wizardFor = (userId: string | null | undefined) => {
  const isSignedIn = userId === undefined ? undefined : userId !== null;
  const auth = { ...SIGNED_OUT.auth, isSignedIn, userId, orgId: "o1" };
  return (
    <AccountContext value={{ auth } as typeof SIGNED_OUT}>
      <SetupWizard onComplete={() => {}} />
    </AccountContext>
  );
};

test("where this computer's HQ doesn't start, one elsewhere ends the set-up", async () => {
  const status: GatewayConnectionStatus = {
    profile: { mode: "relay" },
    hasRemoteSecrets: true,
    health: "healthy",
  };
  const setupCompleteLater = vi.fn(async () => {});
  installFakeBridge({
    setupFacts: async () => ({ ...EMPTY_FACTS, signedIn: true, hqEnrolled: true }),
    hqKeychainItemExists: async () => false,
    setupEnsureGateway: () => Promise.reject(new Error("Another program uses port 9300.")),
    gatewayConnectionTest: async () => ({ ok: true, status }),
    gatewayConnectionSaveRelay: async () => status,
    setupCompleteLater,
  });
  const onComplete = vi.fn();
  render(<SetupWizard onComplete={onComplete} />);
  await screen.findByText("Reason: Another program uses port 9300.");
  const press = (name: RegExp) =>
    act(async () => fireEvent.click(screen.getByRole("button", { name })));

  await press(/^Edit HQ connection/);
  await press(/^Connect existing HQ/);
  await press(/^Test connection/);
  await press(/^Use this HQ/);
  expect(setupCompleteLater).toHaveBeenCalledOnce();
  expect(onComplete).toHaveBeenCalledOnce();
});

test("an HQ that answers only after its start was called a failure needs no click", async () => {
  const silence = failure("The HQ does not answer yet. Try again.", "hqHangs");
  const setupEnsureGateway = vi.fn(async () => {}).mockRejectedValueOnce(silence);
  const { emit } = installFakeBridge({
    setupFacts: async () => ({
      ...EMPTY_FACTS,
      signedIn: true,
      hqEnrolled: true,
      phonePaired: true,
    }),
    hqKeychainItemExists: async () => false,
    setupEnsureGateway,
  });
  await act(async () => render(<SetupWizard onComplete={() => {}} />));
  screen.getByText("Reason: The HQ does not answer yet. Try again.");
  act(() => emit("gatewayOnStatus", "healthy"));
  await screen.findByRole("heading", { name: "Connect an AI provider" });
});

test("a phone that was allowed is there at the end, before the account lists it", async () => {
  localStorage.setItem(PHONE_ADDED_KEY, "true");
  installFakeBridge({
    setupFacts: async () => ({ ...EMPTY_FACTS, signedIn: true, hqEnrolled: true }),
    hqKeychainItemExists: async () => false,
    setupEnsureGateway: async () => {},
    setupCompleteLater: async () => {},
  });
  render(<SetupWizard onComplete={() => {}} />);
  fireEvent.click(await screen.findByRole("button", { name: "Do this later" }));
  await screen.findByRole("heading", { name: "You are all set" });
  expect(screen.queryByText(/Not added/)).toBeNull();
});

test("whoever comes back to the own HQ is led to the agents, not through the end of a set-up", async () => {
  installFakeBridge({
    setupFacts: async () => ({
      ...EMPTY_FACTS,
      signedIn: true,
      hqEnrolled: true,
      setupCompleted: true,
    }),
    hqKeychainItemExists: async () => false,
    setupEnsureGateway: async () => {},
  });
  const onComplete = vi.fn();
  render(<SetupWizard onComplete={onComplete} />);
  await vi.waitUntil(() => onComplete.mock.calls.length > 0);
  expect(onComplete).toHaveBeenCalledExactlyOnceWith();
});

test("a user who is known only after the HQ has started doesn't hold the set-up up", async () => {
  const facts = { ...EMPTY_FACTS, signedIn: true, hqEnrolled: true, phonePaired: true };
  const afterHq = Promise.withResolvers<typeof facts>();
  const { calls } = installFakeBridge({
    setupFacts: (options) => (options?.afterHq ? afterHq.promise : Promise.resolve(facts)),
    hqKeychainItemExists: async () => false,
    setupEnsureGateway: async () => {},
  });
  const { rerender } = render(wizardFor(undefined));
  await vi.waitUntil(() => calls.filter(([method]) => method === "setupFacts").length === 2);
  rerender(wizardFor("u1"));
  await act(async () => afterHq.resolve(facts));
  await screen.findByRole("heading", { name: "Connect an AI provider" });
});

test("whoever is signed out right after the sign-in can sign in again", async () => {
  const setupFacts = vi.fn(() => new Promise<never>(() => {}));
  setupFacts.mockResolvedValueOnce(EMPTY_FACTS as never);
  installFakeBridge({ setupFacts });
  const { rerender } = render(wizardFor(null));
  const findSignIn = () => screen.findByRole("button", { name: "Sign in" });
  for (let times = 0; times < 2; times += 1) {
    const signIn = await findSignIn();
    rerender(wizardFor("u1"));
    fireEvent.click(signIn);
    rerender(wizardFor(null));
  }
  await findSignIn();
  screen.getByText(/^Your sign-in ended/);
});
