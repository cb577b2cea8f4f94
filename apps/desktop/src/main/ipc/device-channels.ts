import { bridge } from "../../shared/bridge-contract.ts";
import type { ControlPlaneClient } from "../account/control-plane-client.ts";
import { countPhones, type PairedDevices } from "../account/paired-devices.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerDeviceChannels(
  channels: ChannelRegistry,
  deps: {
    devices: PairedDevices;
    client: Pick<ControlPlaneClient, "listSigners">;
    onPhonesCounted: (count: number) => void;
  },
): void {
  const { devices, onPhonesCounted } = deps;
  channels.handle(bridge.devicesList, async () => {
    const listed = await devices.list();
    onPhonesCounted(countPhones(listed));
    return listed;
  });
  channels.handle(bridge.devicesRevoke, devices.revoke);
  channels.handle(bridge.signersActiveCount, async () => {
    const signers = await deps.client.listSigners();
    return signers.filter(({ status }) => status === "active").length;
  });
}
