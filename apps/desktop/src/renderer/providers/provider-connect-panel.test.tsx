// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { SignInResult } from "../../shared/models.ts";
import { onLateChange } from "../asking/late-changes.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { useUndoToastStore } from "../lib/undo-toast-store.ts";
import { answerLost, type FakeBridge, failure, installFakeBridge } from "../testing/fake-bridge.ts";
import { ProviderConnectPanel } from "./provider-connect-panel.tsx";

let bridge: FakeBridge;
let codex: PromiseWithResolvers<SignInResult>;
const onConnected = vi.fn();

const press = async (name: string) => {
  await act(async () => fireEvent.click(screen.getByRole("button", { name })));
};
const called = (method: string) => bridge.calls.filter(([name]) => name === method);

function open(id: string, keyName = "default", isNew = false) {
  bridge = installFakeBridge({
    codexStartOAuth: () => {
      codex = Promise.withResolvers();
      return codex.promise;
    },
    codexCancelOAuth: async () => {},
    credentialsList: async () => ["google-api-key:default"],
    credentialsSet: async () => {},
    claudePrepareOAuth: async () => ({ authorizeUrl: "https://x.test", state: "s", verifier: "v" }),
    claudeCompleteOAuth: async (_name, code) =>
      code === "good" ? { success: true } : { success: false, error: "Token exchange failed" },
  });
  const provider = { id, label: "Provider" };
  return render(
    <ProviderConnectPanel
      provider={provider}
      keyName={keyName}
      isNew={isNew}
      onConnected={onConnected}
    />,
  );
}

beforeEach(() => {
  vi.useFakeTimers();
  onConnected.mockClear();
});
afterEach(() => {
  cleanup();
  useUndoToastStore.setState({ toast: null });
  vi.useRealTimers();
});

test("a key is saved without the blanks around it, under a name that the HQ takes", async () => {
  open("google", "my key");
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: " secret " } });
  await press("Save the key");
  expect(screen.getByRole("alert").textContent).toContain("only letters, numbers, and hyphens");
  expect(called("credentialsSet")).toEqual([]);
  cleanup();

  open("google", " work ");
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: " secret " } });
  await press("Save the key");
  expect(called("credentialsSet")).toEqual([["credentialsSet", "google-api-key:work", "secret"]]);
  expect(onConnected).toHaveBeenCalledOnce();
});

test("a key of which nobody knows whether it is saved stays in its box, and is sent once", async () => {
  open("google");
  const credentialsSet = vi.fn(() => Promise.reject(answerLost()));
  installFakeBridge({ credentialsSet });
  const box = screen.getByLabelText<HTMLInputElement>("API key");
  fireEvent.change(box, { target: { value: "secret" } });
  await press("Save the key");
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(screen.getByRole("alert").textContent).toContain("may still have done this");
  expect([box.value, credentialsSet.mock.calls.length]).toEqual(["secret", 1]);
});

test("a new key that the HQ lists is saved, though its answer was lost", async () => {
  open("google");
  const credentialsList = vi
    .fn()
    .mockResolvedValueOnce([])
    .mockResolvedValue(["google-api-key:default"]);
  installFakeBridge({ credentialsList, credentialsSet: () => Promise.reject(answerLost()) });
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
  await press("Save the key");
  await act(() => vi.advanceTimersByTimeAsync(1000));
  expect(onConnected).toHaveBeenCalledOnce();
});

test("of a key that is saved at the second try nobody is told that it was refused", async () => {
  const { unmount } = open("google");
  const credentialsSet = vi.fn(async () => {}).mockRejectedValueOnce(new Error("Not accepted"));
  installFakeBridge({ credentialsSet });
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
  await press("Save the key");
  expect(screen.getByRole("alert").textContent).toBe("Not accepted");
  await press("Save the key");
  expect(onConnected).toHaveBeenCalledOnce();
  unmount();
  expect(useUndoToastStore.getState().toast).toBeNull();
});

test.each([true, false])(
  "of a key (new: %s) an HQ's absence is said until it is back",
  async (isNew) => {
    open("google", "work", isNew);
    const away = () => Promise.reject(failure("HQ is not reachable.", "hqUnreachable"));
    const { emit } = installFakeBridge({ credentialsList: away, credentialsSet: away });
    fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
    await press("Save the key");
    expect(screen.getByRole("alert").textContent).toBe("HQ is not reachable.");
    await act(async () => emit("gatewayOnStatus", "healthy"));
    expect(screen.queryByText("HQ is not reachable.")).toBeNull();
  },
);

test("one more key takes no other's place", async () => {
  open("google", "default", true);
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
  await press("Save the key");
  expect(screen.getByRole("alert").textContent).toContain("has a key named default");
  expect(called("credentialsSet")).toEqual([]);
});

test.each([
  ["saved also for whoever leaves", () => {}, true],
  ["sent to no other HQ that is chosen", resetHqStores, false],
])("a key is %s while its name is looked up", async (_what, meanwhile, isSent) => {
  open("google", "work", true);
  const names = Promise.withResolvers<string[]>();
  const { calls } = installFakeBridge({
    credentialsList: () => names.promise,
    credentialsSet: async () => {},
  });
  fireEvent.change(screen.getByLabelText("API key"), { target: { value: "secret" } });
  await press("Save the key");
  expect(screen.getByRole("button", { name: "Save the key" })).toHaveProperty("disabled", true);
  expect(screen.getByLabelText("API key")).toHaveProperty("readOnly", true);
  cleanup();
  meanwhile();
  await act(async () => names.resolve([]));
  const sent = calls.filter(([method]) => method === "credentialsSet");
  expect(sent).toEqual(isSent ? [["credentialsSet", "google-api-key:work", "secret"]] : []);
});

test("a refused Claude code can be put right", async () => {
  open("anthropic");
  await press("Sign in with Claude");
  const enter = (value: string) => {
    fireEvent.change(screen.getByLabelText("Code from Claude"), { target: { value } });
    return press("Connect");
  };
  await enter("wrong");
  expect(screen.getByRole("alert").textContent).toBe("Token exchange failed");
  await enter(" good ");
  expect(onConnected).toHaveBeenCalledOnce();
  expect(called("claudeCompleteOAuth").at(-1)).toEqual([
    "claudeCompleteOAuth",
    "default",
    "good",
    "s",
    "v",
  ]);
});

test("what an abandoned browser sign-in brings changes nothing", async () => {
  open("openai");
  await press("Sign in with ChatGPT");
  const abandoned = codex;
  await press("Cancel");
  expect(called("codexCancelOAuth")).toHaveLength(1);
  await press("Sign in with ChatGPT");
  await act(async () => abandoned.resolve({ success: true }));
  expect(onConnected).not.toHaveBeenCalled();
  expect(screen.getByText(/We wait 2 minutes/)).toBeTruthy();

  await act(async () => codex.resolve({ success: false, error: "The port is taken" }));
  expect(screen.getByRole("alert").textContent).toBe("The port is taken");
});

test("after 2 minutes the browser sign-in ends, here and in the main process", async () => {
  const { unmount } = open("openai");
  await press("Sign in with ChatGPT");
  await act(() => vi.advanceTimersByTimeAsync(120_000));
  expect(screen.getByRole("alert").textContent).toContain("did not finish in 2 minutes");
  expect(called("codexCancelOAuth")).toHaveLength(1);
  await press("Try again");
  unmount();
  expect(called("codexCancelOAuth")).toHaveLength(2);
});

test("another try says why it can't begin", async () => {
  open("openai", "work", true);
  await press("Sign in with ChatGPT");
  await act(() => vi.advanceTimersByTimeAsync(120_000));
  installFakeBridge({ credentialsList: async () => ["openai-api-key:work"] });
  await press("Try again");
  expect(screen.getByRole("alert").textContent).toContain("has a key named work");
});

test.each<[SignInResult, number, string | undefined]>([
  [{ success: true }, 1, undefined],
  [{ success: false, error: "The code is old" }, 0, "Provider key default: The code is old"],
])("a sign-in that ends after its panel was closed is told: %j", async (result, reads, told) => {
  const { unmount } = open("anthropic");
  const signedIn = Promise.withResolvers<SignInResult>();
  await press("Sign in with Claude");
  const { calls } = installFakeBridge({ claudeCompleteOAuth: () => signedIn.promise });
  fireEvent.change(screen.getByLabelText("Code from Claude"), { target: { value: "good" } });
  await press("Connect");
  unmount();
  const readKeys = vi.fn();
  const stop = onLateChange(readKeys);
  await act(async () => signedIn.resolve(result));
  stop();
  expect(readKeys).toHaveBeenCalledTimes(reads);
  expect(calls.filter(([method]) => method === "modelsRefresh")).toHaveLength(reads);
  expect(useUndoToastStore.getState().toast?.message).toBe(told);
  expect(onConnected).not.toHaveBeenCalled();
});
