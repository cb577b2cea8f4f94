// @vitest-environment happy-dom
import { act, cleanup, render, renderHook } from "@testing-library/react";
import { createElement } from "react";
import { afterEach, expect, test, vi } from "vitest";
import type { BridgeApi } from "../../shared/bridge-api.ts";
import type { ModelCatalog } from "../../shared/models.ts";
import { resetHqStores } from "../lib/hq-store.ts";
import { fakeBridge, installFakeBridge } from "../testing/fake-bridge.ts";
import { toModelOption } from "./model-options.ts";
import { useAvailableModels, useKnownModels } from "./use-available-models.ts";

const model = (provider: string) => ({ value: `${provider}/m`, label: "M", provider });
const settle = (step: () => unknown = () => {}) => act(async () => void step());

function watch(answers: Partial<BridgeApi>) {
  resetHqStores();
  const bridge = installFakeBridge(answers);
  const { result } = renderHook(() => [useAvailableModels(), useKnownModels()] as const);
  const shown = () => result.current[0];
  return { bridge, shown, providers: () => shown().models.map(({ provider }) => provider) };
}

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test.each([
  ["openai", ["openai-api-key:work"], true],
  ["openai", ["openai-api-key:", "openai-oauth-refresh:a", "openai-eu-api-key:a"], false],
  ["openai", null, true],
  ["local", [], true],
])("a model of %s with the keys %j: available is %s", (provider, keys, available) => {
  const catalog = [{ id: "local", label: "Local", keyless: true }];
  expect(toModelOption(model(provider), keys, catalog).available).toBe(available);
});

test("two models of one name carry their providers' names", async () => {
  const { shown } = watch({
    modelsList: async () => ({
      models: [model("anthropic"), model("openrouter"), { ...model("openai"), label: "N" }],
    }),
  });
  await settle();
  expect(shown().models.map(({ label }) => label)).toEqual([
    "M (Anthropic)",
    "M (OpenRouter)",
    "N",
  ]);
});

test("all share one read, and its late answer doesn't replace a newer list", async () => {
  const first = Promise.withResolvers<ModelCatalog>();
  const { bridge, shown, providers } = watch({
    modelsList: () => first.promise,
    modelsRefresh: async () => ({ models: [model("new")] }),
  });
  await settle(shown().refresh);
  await settle(() => first.resolve({ models: [model("old")] }));
  expect(providers()).toEqual(["new"]);
  expect(bridge.calls.filter(([name]) => name === "modelsList")).toHaveLength(1);
});

test("a list that the providers were asked for counts over one that was read meanwhile", async () => {
  const asked = Promise.withResolvers<ModelCatalog>();
  const { shown, providers } = watch({
    modelsList: async () => ({ models: [model("old")] }),
    modelsRefresh: () => asked.promise,
  });
  await settle();
  await settle(shown().refresh);
  await settle(shown().load);
  await settle(() => asked.resolve({ models: [model("old"), model("new")] }));
  expect(providers()).toEqual(["old", "new"]);
});

test("a model that needs no key stays usable while the providers can't be read again", async () => {
  const local = { id: "local", label: "Local", keyless: true };
  const runtime = vi.fn(async () => ({ providers: [local], plugins: [] }));
  const { shown } = watch({
    modelsList: async () => ({ models: [model("local")] }),
    credentialsList: async () => [],
    plugins: { ...fakeBridge().api.plugins, runtime },
  });
  await settle();
  runtime.mockRejectedValue(new Error("HQ did not answer."));
  await settle(shown().load);
  expect(shown().models).toMatchObject([{ provider: "local", available: true }]);
});

test("a failed read is told until there is a list, and another HQ is asked anew", async () => {
  let provider: string | null = null;
  const { shown, providers } = watch({
    modelsList: async () =>
      provider ? { models: [model(provider)] } : Promise.reject(new Error()),
  });
  await settle();
  expect(shown().status).toBe("failed");

  provider = "first";
  await settle(shown().load);
  await settle(shown().refresh);
  expect([shown().status, shown().refreshing, providers()]).toEqual(["ready", false, ["first"]]);

  provider = "second";
  await settle(resetHqStores);
  expect(providers()).toEqual(["second"]);
});

function Picker() {
  const { status } = useAvailableModels();
  return createElement("p", null, status, status === "failed" && createElement(Hint));
}

function Hint() {
  useKnownModels();
  return null;
}

test("who appears with the failure of a read leaves it told", async () => {
  // As in a browser, where the page is drawn before whatever else waits for the read.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", false);
  resetHqStores();
  installFakeBridge({ modelsList: () => Promise.reject(new Error()) });
  render(createElement(Picker));
  await expect.poll(() => document.body.textContent).toBe("failed");
});
