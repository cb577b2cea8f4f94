import { app } from "electron";
import { bridge } from "../../shared/bridge-contract.ts";
import { createAccountTokenBroker } from "../account/account-token-broker.ts";
import { createControlPlaneClient } from "../account/control-plane-client.ts";
import { readControlPlaneConfig } from "../account/control-plane-config.ts";
import type { Services } from "./services.ts";

/** The hosted control plane, called with the account's bearer, which the page lends on demand. */
export function connectControlPlane(deps: Pick<Services, "mainWindow" | "push">) {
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
