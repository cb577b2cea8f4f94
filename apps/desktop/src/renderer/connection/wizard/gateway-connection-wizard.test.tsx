// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { GatewayConnectionStatus, GatewayRelayTest } from "../../../shared/hq.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { GatewayConnectionWizard } from "./gateway-connection-wizard.tsx";

afterEach(cleanup);

const status: GatewayConnectionStatus = {
  profile: { mode: "relay" },
  hasRemoteSecrets: true,
  health: "healthy",
};
const button = (name: string) =>
  screen.getByRole<HTMLButtonElement>("button", { name: new RegExp(`^${name}`) });
const press = (name: string) => act(async () => fireEvent.click(button(name)));
const type = (label: string, value: string) =>
  fireEvent.change(screen.getByLabelText(label), { target: { value } });

test("only the details that passed the test can be used", async () => {
  let answer = (_result: GatewayRelayTest) => {};
  installFakeBridge({
    gatewayConnectionTest: () => new Promise((resolve) => (answer = resolve)),
    gatewayConnectionSaveRelay: async () => status,
  });
  const pass = () => act(async () => answer({ ok: true, status }));
  const onConnected = vi.fn();
  render(<GatewayConnectionWizard onConnected={onConnected} />);
  await press("Connect existing HQ");
  type("Chat token", "first");

  await press("Test connection");
  type("Chat token", "second");
  await pass();
  expect(button("Use this HQ").disabled).toBe(true);

  await press("Test connection");
  await pass();
  type("Chat token", "third");
  type("Chat token", "second");
  expect(screen.queryByText("Connection looks good")).toBeNull();

  await press("Test connection");
  await press("Back");
  await pass();
  await press("Connect existing HQ");
  expect(screen.getByLabelText<HTMLInputElement>("Chat token").value).toBe("second");
  await press("Use this HQ");
  expect(onConnected).toHaveBeenCalledExactlyOnceWith(status);
});

test("a deployment sends what was filled in, and its failure reaches a user who has left", async () => {
  const { promise, reject } = Promise.withResolvers<GatewayConnectionStatus>();
  const gatewayDeployVps = vi.fn(() => promise);
  installFakeBridge({ gatewayDeployVps });
  const { unmount } = render(<GatewayConnectionWizard onConnected={vi.fn()} />);
  await press("Self-host on a VPS");
  type("Host", "server.example");
  type("User", " ");
  type("SSH port", "2222");
  await press("Deploy and connect");

  expect(button("Deploying...").disabled).toBe(true);
  expect(gatewayDeployVps.mock.calls).toEqual([
    [{ host: "server.example", sshPort: 2222, gatewayId: "", relayUrl: "", relayToken: "" }],
  ]);
  unmount();
  await act(async () => reject(new Error("SSH deployment failed: Welcome!\nnpm is required")));
  expect(useUndoToastStore.getState().toast?.message).toBe(
    "SSH deployment failed: npm is required",
  );
});
