import { app } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { createAccountTokenBroker } from "../account/account-token-broker.ts";
import { createControlPlaneClient } from "../account/control-plane-client.ts";
import { readControlPlaneConfig } from "../account/control-plane-config.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import type { MainWindow } from "../window/main-window.ts";

export type ControlPlane = ReturnType<typeof connectControlPlane>;

/** The hosted control plane, called with the account's bearer, which the page lends on demand. */
export function connectControlPlane(deps: { mainWindow: MainWindow; push: PushToPage }) {
  const { baseUrl, clerkPublishableKey } = readControlPlaneConfig(process.env, {
    packaged: app.isPackaged,
  });
  const token = createAccountTokenBroker({
    request(id) {
      if (!clerkPublishableKey || !deps.mainWindow.live()) return false;
      deps.push(bridge.onAccountTokenRequest, id);
      return true;
    },
  });
  return { baseUrl, token, client: createControlPlaneClient(baseUrl, token.getToken) };
}
