import type { PairedDevice } from "../../shared/account.ts";
import { isPairedPhone } from "../../shared/phones.ts";
import type { ControlPlaneClient } from "./control-plane-client.ts";

/** The phones and browsers that reach the HQ of this computer through the user's account. */
export function createPairedDevices(deps: {
  client: Pick<ControlPlaneClient, "listGateways" | "revokePairing">;
  getIssuedGateway: () => Promise<{ readonly gatewayId: string } | null>;
  onRevoked: () => void;
}) {
  const { client, getIssuedGateway } = deps;
  const devicesOf = async (hqId: string) =>
    (await client.listGateways()).find(({ gatewayId }) => gatewayId === hqId)?.devices ?? [];
  return {
    /** Without a registered HQ there are none. */
    async list(): Promise<PairedDevice[]> {
      const issued = await getIssuedGateway();
      if (!issued) return [];
      const devices = await devicesOf(issued.gatewayId);
      return devices.filter(({ status }) => status !== "revoked");
    },
    async revoke(deviceId: string): Promise<void> {
      const issued = await getIssuedGateway();
      if (!issued) throw new Error("No HQ enrolled — nothing to revoke");
      await client.revokePairing(issued.gatewayId, deviceId).catch(async (failure) => {
        // It may be revoked all the same: the answer was lost, or somebody else was quicker.
        const devices = await devicesOf(issued.gatewayId).catch(() => []);
        if (!devices.some(({ id, status }) => id === deviceId && status === "revoked"))
          throw failure;
      });
      deps.onRevoked();
    },
  };
}

export const countPhones = (devices: readonly PairedDevice[]): number =>
  devices.filter(isPairedPhone).length;
