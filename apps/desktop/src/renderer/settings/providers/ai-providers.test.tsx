// @vitest-environment happy-dom
import { act, cleanup, render, screen } from "@testing-library/react";
import { afterEach, test, vi } from "vitest";
import type { ProviderKeyCheck } from "../../../shared/models.ts";
import { fakeBridge, installFakeBridge } from "../../testing/fake-bridge.ts";
import { AiProviders } from "./ai-providers.tsx";

afterEach(cleanup);

const NOT_CHECKED: ProviderKeyCheck = { result: "not_checked", checkedAt: null };

const runtime = vi.fn(async () => ({ providers: [{ id: "zeta", label: "Zeta" }], plugins: [] }));
const credentialsList = vi.fn(async () => ["zeta-api-key:work"]);

async function open() {
  const bridge = installFakeBridge({
    plugins: { ...fakeBridge().api.plugins, runtime },
    credentialsList,
    credentialsKeyCheck: async () => NOT_CHECKED,
  });
  await act(async () => render(<AiProviders />));
  return bridge;
}

test("the providers and their keys are there again when the HQ is", async () => {
  runtime.mockRejectedValueOnce(new Error("The HQ is away."));
  credentialsList.mockRejectedValueOnce(new Error("The HQ is away."));
  const { emit } = await open();
  screen.getByText("The HQ is away.");
  await act(async () => emit("gatewayOnStatus", "healthy"));
  screen.getByText("work");
});
