// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { GatewayConnectionStatus, GatewayStatus } from "../../shared/hq.ts";
import { installFakeBridge } from "../testing/fake-bridge.ts";
import { GatewayFailedScreen } from "./gateway-failed-screen.tsx";

afterEach(cleanup);

test("a saved HQ elsewhere is tried again, or this computer takes its place", async () => {
  let health: GatewayConnectionStatus["health"] = "unhealthy";
  let issue: GatewayConnectionStatus["issue"];
  installFakeBridge({
    gatewayConnectionGet: async () => ({
      profile: { mode: "relay" },
      hasRemoteSecrets: true,
      health,
      ...(issue && { issue }),
    }),
    gatewayConnectionUseLocal: async () => {
      throw new Error("The HQ stopped before it was ready.");
    },
  });
  const onRecovered = vi.fn();
  const reason = "HQ is not reachable. Your network may want you to sign in first.";
  await act(async () => render(<GatewayFailedScreen error={reason} onRecovered={onRecovered} />));
  screen.getByText(reason);
  expect(screen.queryByText(/Choose another HQ connection/)).toBeNull();
  const press = (name: string) =>
    act(async () => fireEvent.click(screen.getByRole("button", { name })));

  await press("Retry");
  expect(screen.getByRole("alert").textContent).toBe("HQ is still unreachable");
  issue = { kind: "repair_required", message: "Reconnect this HQ.", retryable: false };
  await press("Retry");
  expect(screen.getByRole("alert").textContent).toBe("Reconnect this HQ.");
  await press("Use this computer");
  expect(screen.getByRole("alert").textContent).toBe("The HQ stopped before it was ready.");
  expect(onRecovered).not.toHaveBeenCalled();

  health = "healthy";
  await press("Retry");
  expect(onRecovered).toHaveBeenCalledOnce();
});

test("an HQ elsewhere that is silent doesn't pass for the one of this computer", () => {
  installFakeBridge({ gatewayConnectionGet: () => new Promise(() => {}) });
  render(<GatewayFailedScreen isRemote onRecovered={vi.fn()} />);
  expect(screen.getByRole("heading").textContent).toBe("Saved HQ is not reachable");
});

test.each([
  ["is silent", () => new Promise<never>(() => {}), 1],
  ["can't be asked for", () => Promise.reject(new Error("No handler")), 0],
])("while the connection %s, the way to another one is there %i times", async (_, get, times) => {
  installFakeBridge({ gatewayConnectionGet: get });
  await act(async () => render(<GatewayFailedScreen onRecovered={vi.fn()} />));
  expect(screen.queryAllByRole("button", { name: "Edit HQ connection" })).toHaveLength(times);
});

test("where this computer's HQ didn't start another one can be chosen, and its return is noticed", async () => {
  let status: GatewayStatus = "unhealthy";
  const { emit } = installFakeBridge({
    gatewayGetStatus: async () => status,
    gatewayConnectionGet: async () => ({
      profile: { mode: "local" },
      hasRemoteSecrets: false,
      health: "unhealthy",
    }),
  });
  const onRecovered = vi.fn();
  const error = "The HQ can't read its data. Restore its folder from a backup, then try again.";
  await act(async () =>
    render(<GatewayFailedScreen error={error} kind="hqDataUnreadable" onRecovered={onRecovered} />),
  );
  expect(screen.queryByText(/Nothing is lost/)).toBeNull();
  const press = (name: string) =>
    act(async () => fireEvent.click(screen.getByRole("button", { name })));

  await press("Edit HQ connection");
  screen.getByRole("heading", { name: "Choose an HQ" });
  status = "healthy";
  await act(async () => emit("gatewayOnStatus", status));
  expect(onRecovered).not.toHaveBeenCalled();
  await press("Cancel");
  expect(onRecovered).toHaveBeenCalledOnce();
});
