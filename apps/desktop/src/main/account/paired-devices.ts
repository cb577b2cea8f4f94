import type { PairedDevice } from "../../shared/account.ts";
import { isPairedPhone } from "../../shared/phones.ts";
import type { ControlPlaneClient } from "./control-plane-client.ts";

/** The phones and browsers that reach the HQ of this computer through the user's account. */
export interface PairedDevices {
  /** Without a registered HQ there are none. */
  list(): Promise<PairedDevice[]>;
  revoke(deviceId: string): Promise<void>;
}

export function createPairedDevices(deps: {
  client: Pick<ControlPlaneClient, "listGateways" | "revokePairing">;
  getIssuedGateway: () => Promise<{ readonly gatewayId: string } | null>;
  onRevoked: () => void;
}): PairedDevices {
  const { client, getIssuedGateway } = deps;
  return {
    async list() {
      const issued = await getIssuedGateway();
      if (!issued) return [];
      const gateways = await client.listGateways();
      const hq = gateways.find(({ gatewayId }) => gatewayId === issued.gatewayId);
      return hq?.devices.filter(({ status }) => status !== "revoked") ?? [];
    },
    async revoke(deviceId) {
      const issued = await getIssuedGateway();
      if (!issued) throw new Error("No HQ enrolled — nothing to revoke");
      await client.revokePairing(issued.gatewayId, deviceId);
      deps.onRevoked();
    },
  };
}

export const countPhones = (devices: readonly PairedDevice[]): number =>
  devices.filter(isPairedPhone).length;
