// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeBridge, fakeBridge, installFakeBridge } from "../testing/fake-bridge.ts";
import { ProviderStep } from "./provider-step.tsx";
import { WizardShell } from "./wizard-shell.tsx";

let bridge: FakeBridge;
/**
 * This mock is shared by the tests, so its calls are cleared before each one. Without that, the
 * checks for exactly one call would count those of earlier tests.
 */
const onEnd = vi.fn();
/**
 * The click runs in an async act, so the promises it starts and the renders they cause can settle
 * before the next check.
 */
const press = (name: string | RegExp) =>
  act(async () => fireEvent.click(screen.getByRole("button", { name })));

beforeEach(async () => {
  onEnd.mockClear();
  // Beta stands last here, yet the tests expect it to be the one offered first. That shows the
  // step sorts the list and doesn't take it as it comes.
  const providers = [
    { id: "zeta", label: "Zeta" },
    { id: "local", label: "Local LLM", keyless: true },
    { id: "beta", label: "Beta", ui: { sortOrder: 1 } },
  ];
  bridge = installFakeBridge({
    plugins: { ...fakeBridge().api.plugins, runtime: async () => ({ providers, plugins: [] }) },
    setupCompleteLater: async () => {},
    credentialsList: async () => [],
    // Just the value "wrong" is refused; another one resolves and counts as saved.
    credentialsSet: async (_, value) => {
      if (value === "wrong") throw new Error("The provider did not accept the key.");
    },
    credentialsCheckKey: async () => ({ result: "accepted", checkedAt: null }),
    analyticsTrack: async () => {},
  });
  await act(async () =>
    render(
      <WizardShell step="provider">
        <ProviderStep onEnd={onEnd} />
      </WizardShell>,
    ),
  );
});
afterEach(cleanup);

test("a provider that needs no key is connected at once", async () => {
  expect(screen.getByRole("button", { name: "Continue with Beta" })).toBeTruthy();
  await press(/^Local LLM/);
  await press("Continue with Local LLM");
  expect(onEnd).toHaveBeenCalledExactlyOnceWith("done");
});

test("a key that the provider refuses connects nothing, and can be put right", async () => {
  await press("Continue with Beta");
  const enter = async (value: string) => {
    fireEvent.change(screen.getByLabelText("API key"), { target: { value } });
    await press("Save the key");
  };
  // The refusal must leave the form in place, because the second entry looks up the same field and
  // button again.
  await enter("wrong");
  expect(screen.getByRole("alert").textContent).toMatch("The provider did not accept the key.");
  expect(onEnd).not.toHaveBeenCalled();
  await enter("right");
  expect(onEnd).toHaveBeenCalledExactlyOnceWith("done");
});

test("it can be put off, once", async () => {
  const later = screen.getByRole("button", { name: "Do this later" });
  // Both clicks fall into one act, so the second arrives while the first still waits for
  // setupCompleteLater.
  await act(async () => {
    fireEvent.click(later);
    fireEvent.click(later);
  });
  expect(onEnd).toHaveBeenCalledExactlyOnceWith("skipped");
  expect(bridge.calls.filter(([method]) => method === "setupCompleteLater")).toHaveLength(1);
});

test("a list that could not be read is a failure, until the HQ is back", async () => {
  // beforeEach has already drawn the step with a working list. It has to go, or the queries below
  // would search both.
  cleanup();
  // The first read rejects and later ones bring Zeta, so the list can appear only if the status
  // event causes another read.
  const runtime = vi
    .fn(async () => ({ providers: [{ id: "zeta", label: "Zeta" }], plugins: [] }))
    .mockRejectedValueOnce(new Error("The HQ is away."));
  const { emit } = installFakeBridge({ plugins: { ...fakeBridge().api.plugins, runtime } });
  await act(async () => render(<ProviderStep onEnd={onEnd} />));
  expect(screen.getByRole("alert").textContent).toMatch(/The HQ is away.*Try again/);
  await act(async () => emit("gatewayOnStatus", "healthy"));
  // getByRole throws when nothing matches, so this line is itself the check.
  screen.getByRole("button", { name: "Continue with Zeta" });
});
