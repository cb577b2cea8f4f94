// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { AgentRecord } from "../../../shared/agents.ts";
import type { BridgeApi } from "../../../shared/bridge-api.ts";
import type { ProviderKeyCheck } from "../../../shared/models.ts";
import { useAgentsStore } from "../../hq-state/agents-store.ts";
import { answerLost, fakeBridge, installFakeBridge } from "../../testing/fake-bridge.ts";
import { AiProviders } from "./ai-providers.tsx";

afterEach(() => {
  cleanup();
  vi.useRealTimers();
  // The two mocks below are shared by the tests, so answers that one test has set must not reach
  // the next, which counts on one provider and one key.
  vi.resetAllMocks();
});

const NOT_CHECKED: ProviderKeyCheck = { result: "not_checked", checkedAt: null };
const ACCEPTED: ProviderKeyCheck = { result: "accepted", checkedAt: "2026-01-01T09:05:00Z" };

/**
 * Zeta is the only provider, which lets the tests find its buttons by name alone.
 */
const runtime = vi.fn(async () => ({ providers: [{ id: "zeta", label: "Zeta" }], plugins: [] }));
const credentialsList = vi.fn(async () => ["zeta-api-key:work"]);

/**
 * Installs the bridge before rendering, since the page reads as soon as it mounts, and waits in
 * act until those first reads have settled. Answers given by a test win over the defaults, and the
 * returned bridge lets it emit events.
 */
async function open(answers: Partial<BridgeApi> = {}) {
  const bridge = installFakeBridge({
    plugins: { ...fakeBridge().api.plugins, runtime },
    credentialsList,
    credentialsKeyCheck: async () => NOT_CHECKED,
    ...answers,
  });
  await act(async () => render(<AiProviders />));
  return bridge;
}

/**
 * The async act also lets promises that the click has started settle, so the next line sees their
 * outcome.
 */
const press = (name: string | RegExp) =>
  act(async () => fireEvent.click(screen.getByRole("button", { name })));

test("the providers and their keys are there again when the HQ is", async () => {
  runtime.mockRejectedValueOnce(new Error("The HQ is away."));
  credentialsList.mockRejectedValueOnce(new Error("The HQ is away."));
  const { emit } = await open();
  screen.getByText("The HQ is away.");
  // Retry's read of the providers is held open while the status event starts a newer one that
  // succeeds. When the older read then fails, it must not wipe out what the newer one brought.
  const lost = Promise.withResolvers<never>();
  runtime.mockReturnValueOnce(lost.promise);
  fireEvent.click(screen.getByRole("button", { name: "Retry" }));
  await act(async () => emit("gatewayOnStatus", "healthy"));
  screen.getByText("work");
  await act(async () => lost.reject(new Error("The HQ was away.")));
  screen.getByText("work");
});

test("a key that was added on another device appears by itself", async () => {
  vi.useFakeTimers();
  await open();
  // Only one read gets this answer, so the page must pick up the phone key within the ten seconds
  // that follow.
  credentialsList.mockResolvedValueOnce(["zeta-api-key:work", "zeta-api-key:phone"]);
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  screen.getByText("phone");
});

test("a check that ends after its page was left is shown to whoever is back", async () => {
  const check = Promise.withResolvers<ProviderKeyCheck>();
  // This is the stored result of a check, while credentialsCheckKey runs a new one. The page shows
  // the stored one until the running check ends.
  const credentialsKeyCheck = vi.fn(async () => NOT_CHECKED);
  await open({ credentialsKeyCheck, credentialsCheckKey: () => check.promise });
  fireEvent.click(screen.getByRole("button", { name: /^Check again/ }));
  // Unmounts the page while the check is pending. The promise lives on, and its result has to
  // reach the page rendered next.
  cleanup();
  await act(async () => render(<AiProviders />));
  screen.getByText("Not checked");
  // The stored result changes before the check resolves, so a read that follows the end of the
  // check finds it accepted.
  credentialsKeyCheck.mockResolvedValue(ACCEPTED);
  await act(async () => check.resolve(ACCEPTED));
  screen.getByText(/^Accepted · checked/);
});

test("the removal of a provider's last key names who lives on it", async () => {
  // Robin uses zeta as the main model and Mira only as a fallback, so both are named. Otto doesn't
  // use it and must be left out.
  const agents = [
    { name: "Robin", config: { model: "zeta/big" } },
    { name: "Mira", config: { model: "other/x", fallbackModels: ["zeta/small"] } },
    { name: "Otto", config: { model: "other/x" } },
  ] as AgentRecord[];
  useAgentsStore.setState({ agents });
  await open();
  await press(/^Remove key work/);
  screen.getByText("Remove key? Robin and Mira will have no key for Zeta.");
  cleanup();
  // With phone beside work, removing work leaves zeta a key, so the question names nobody.
  credentialsList.mockResolvedValue(["zeta-api-key:work", "zeta-api-key:phone"]);
  await open();
  await press(/^Remove key work/);
  screen.getByText("Remove key?");
});

test("a key that is saved while another one is removed stays", async () => {
  const removal = Promise.withResolvers<void>();
  const readKeys = vi.fn(async () => ["zeta-api-key:work"]);
  await open({
    credentialsList: readKeys,
    credentialsRemove: () => removal.promise,
    credentialsSet: async () => {},
  });
  await press(/^Remove key work/);
  await press("Yes, remove");
  await press("Add key for Zeta");
  fireEvent.change(screen.getByLabelText("Key name"), { target: { value: "home" } });
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
  readKeys.mockResolvedValueOnce([]); // The name is free.
  // Later reads hang, so home can only be shown because saving has put it on the list, and the end
  // of the removal must not take it off again.
  readKeys.mockReturnValue(new Promise(() => {}));
  await press("Save the key");
  await act(async () => removal.resolve());
  screen.getByText("home");
});

test("an impossible key name is refused before the HQ has listed its keys", async () => {
  const readKeys = vi.fn(async () => ["zeta-api-key:work"]);
  await open({ credentialsList: readKeys });
  // From here the list of keys doesn't arrive, so the refusal has to come from the name alone: "my
  // key" has a space.
  readKeys.mockReturnValue(new Promise(() => {}));
  await press("Add key for Zeta");
  fireEvent.change(screen.getByLabelText("Key name"), { target: { value: "my key" } });
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
  await press("Save the key");
  screen.getByText(/^Key name must contain only/);
});

test("a key that is given another name while it is updated replaces none of that name", async () => {
  credentialsList.mockResolvedValue(["zeta-api-key:work", "zeta-api-key:home"]);
  const credentialsSet = vi.fn(async () => {});
  await open({ credentialsSet });
  await act(async () => fireEvent.click(screen.getAllByText("Update")[0] as Element));
  fireEvent.change(screen.getByLabelText("Key name"), { target: { value: "home" } });
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
  await press("Save the key");
  screen.getByText("Zeta has a key named home. Choose another name.");
  expect(credentialsSet).not.toHaveBeenCalled();
  // Going back to the key's own name is allowed, since work then replaces only itself.
  fireEvent.change(screen.getByLabelText("Key name"), { target: { value: "work" } });
  await press("Save the key");
  expect(credentialsSet).toHaveBeenCalledWith("zeta-api-key:work", "secret");
});

test("a key of which the HQ tells late that it is removed goes all the same", async () => {
  vi.useFakeTimers();
  await open({ credentialsRemove: () => Promise.reject(answerLost()) });
  await press(/^Remove key work/);
  // These five reads fail first, so the page can't learn whether the key is gone and must say that
  // it is still checking.
  for (let reads = 0; reads < 5; reads += 1) {
    credentialsList.mockRejectedValueOnce(new Error("The HQ is away."));
  }
  await press("Yes, remove");
  await act(() => vi.advanceTimersByTimeAsync(5000));
  screen.getByText(/We are checking whether this was done/);
  credentialsList.mockResolvedValue([]);
  // Failures still in the queue are used up before the empty list is returned, so the wait is long
  // enough for several more reads.
  await act(() => vi.advanceTimersByTimeAsync(20_000));
  screen.getByText("No key");
});
