// @vitest-environment happy-dom
import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import type { GatewayConnectionStatus, GatewayRelayTest } from "../../../shared/hq.ts";
import { useUndoToastStore } from "../../lib/undo-toast-store.ts";
import { installFakeBridge } from "../../testing/fake-bridge.ts";
import { DeploymentBanner } from "../deployment-banner.tsx";
import { ReadableAddressNote } from "../readable-address-note.tsx";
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

test.each([
  ["Connect existing HQ", "Management URL", "Chat token", "Use this HQ"],
  ["Connect existing HQ", "Management URL", "Relay credential", "Cancel"],
  ["Self-host on a VPS", "Host", "Relay token", "Deploy and connect"],
  ["Self-host on a VPS", "Relay URL", "VPS relay credential", "Cancel"],
])("%s: %s and %s come back until %s", async (step, address, secret, end) => {
  installFakeBridge({
    gatewayConnectionTest: async () => ({ ok: true, status }),
    gatewayConnectionSaveRelay: async () => status,
    gatewayDeployVps: async () => {},
    gatewayUseDeployed: async () => status,
    gatewayConnectionKeep: async () => {},
  });
  const texts = () =>
    [address, secret].map((label) => screen.getByLabelText<HTMLInputElement>(label).value);
  const reopen = async () => {
    cleanup();
    render(<GatewayConnectionWizard onConnected={vi.fn()} onCancel={vi.fn()} />);
    await press(step);
  };
  await reopen();
  type(address, "wss://hq.example");
  type(secret, "hidden");
  await reopen();
  expect(texts()).toEqual(["wss://hq.example", "hidden"]);
  if (end === "Use this HQ") await press("Test connection");
  await press(end);
  await reopen();
  expect(texts()).toEqual(["", ""]);
});

test.each([
  ["http://hq.example", true],
  ["ws://192.0.2.1:9300", true],
  ["https://hq.example", false],
  ["http://127.0.0.1:9300", false],
  ["http://hq.relay.localhost:4712", false],
])("%s is called readable: %s", (address, isReadable) => {
  render(<ReadableAddressNote addresses={[undefined, address]} />);
  expect(screen.queryByText(/can read your keys/) !== null).toBe(isReadable);
});

test("a form shows no failure of the other one", async () => {
  installFakeBridge({
    gatewayConnectionTest: async () => ({ ok: false, message: "Management URL is required" }),
  });
  render(<GatewayConnectionWizard onConnected={vi.fn()} />);
  await press("Connect existing HQ");
  await press("Test connection");
  const failure = () => screen.queryByRole("alert")?.textContent;
  expect(failure()).toBe("Management URL is required");
  await press("Back");
  await press("Self-host on a VPS");
  expect(failure()).toBeUndefined();
});

test("a choice that is taken back or overtaken shows nothing", async () => {
  let answer = (_status: GatewayConnectionStatus | null) => {};
  const gatewayConnectionKeep = vi.fn(async () => {});
  installFakeBridge({
    gatewayConnectionKeep,
    gatewayConnectionUseLocal: () => new Promise((resolve) => (answer = resolve)),
  });
  const onConnected = vi.fn();
  render(<GatewayConnectionWizard onConnected={onConnected} onCancel={vi.fn()} />);
  await press("Use this computer");
  await press("Cancel");
  expect(gatewayConnectionKeep).toHaveBeenCalledOnce();
  await act(async () => answer(null));
  expect(onConnected).not.toHaveBeenCalled();
});

function startDeployment() {
  const { promise, resolve, reject } = Promise.withResolvers<void>();
  const gatewayDeployVps = vi.fn(() => promise);
  const gatewayUseDeployed = vi.fn(async () => status);
  installFakeBridge({ gatewayDeployVps, gatewayUseDeployed });
  const onConnected = vi.fn();
  const { unmount } = render(<GatewayConnectionWizard onConnected={onConnected} />);
  return { resolve, reject, gatewayDeployVps, gatewayUseDeployed, onConnected, unmount };
}

test("whoever waits for a new HQ gets it, and whoever has left is asked", async () => {
  const awaited = startDeployment();
  await press("Self-host on a VPS");
  type("HQ id", " vps-1 ");
  await press("Deploy and connect");
  screen.getByText(/^Installing vps-1 on your server/);
  await act(async () => awaited.resolve());
  expect(awaited.onConnected).toHaveBeenCalledExactlyOnceWith(status);
  awaited.unmount();

  const left = startDeployment();
  await press("Self-host on a VPS");
  type("HQ id", "vps-2");
  await press("Deploy and connect");
  left.unmount();
  render(<DeploymentBanner onUsed={async () => {}} />);
  await act(async () => left.resolve());
  expect(left.gatewayUseDeployed).not.toHaveBeenCalled();
  screen.getByText("vps-2 is ready. Use it?");
  await press("Use it");
  expect(left.gatewayUseDeployed).toHaveBeenCalledOnce();
  expect(screen.queryByText(/is ready/)).toBeNull();
});

test("a new HQ isn't offered once it was chosen among the known ones, whatever they are called", async () => {
  const known = ["vps-4", "vps-3"].map((id) => ({ id, name: "vps-3", address: `https://${id}` }));
  installFakeBridge({
    gatewayDeployment: async () => ({ name: "vps-3", state: "ready" }),
    hqOthers: async () => known,
    hqUseOther: async (gatewayId) => ({ ...status, profile: { mode: "relay", gatewayId } }),
  });
  await act(async () => render(<DeploymentBanner onUsed={async () => {}} />));
  await act(async () => render(<GatewayConnectionWizard onConnected={vi.fn()} />));
  await press("vps-3 https://vps-4");
  screen.getByText("vps-3 is ready. Use it?");
  await press("vps-3 https://vps-3");
  expect(screen.queryByText(/is ready/)).toBeNull();
});

test("a page that begins anew says what became of a deployment", async () => {
  const end = Promise.withResolvers<void>();
  installFakeBridge({
    gatewayDeployment: async () => ({ name: "vps-3", state: "running" }),
    gatewayDeploymentEnd: () => end.promise,
  });
  const page = render(<DeploymentBanner onUsed={async () => {}} />);
  await act(async () => end.resolve());
  screen.getByText("vps-3 is ready. Use it?");
  page.unmount();

  installFakeBridge({
    gatewayDeployment: async () => ({ name: "vps-4", state: "interrupted" }),
  });
  await act(async () => render(<DeploymentBanner onUsed={async () => {}} />));
  screen.getByText(/^Installing vps-4 on your server was interrupted/);
  await press("OK");
  expect(screen.queryByText(/vps-4/)).toBeNull();
});

test("a deployment sends what was filled in, and its failure reaches a user who has left", async () => {
  const { reject, gatewayDeployVps, unmount } = startDeployment();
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
  render(<GatewayConnectionWizard onConnected={vi.fn()} />);
  await press("Self-host on a VPS");
  expect(screen.getByLabelText<HTMLInputElement>("Host").value).toBe("server.example");
});
