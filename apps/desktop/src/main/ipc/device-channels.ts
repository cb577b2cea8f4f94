import { bridge } from "../../shared/bridge-contract.ts";
import { countPhones, type PairedDevices } from "../account/paired-devices.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerDeviceChannels(
  channels: ChannelRegistry,
  deps: { devices: PairedDevices; onPhonesCounted: (count: number) => void },
): void {
  const { devices, onPhonesCounted } = deps;
  channels.handle(bridge.devicesList, async () => {
    const listed = await devices.list();
    onPhonesCounted(countPhones(listed));
    return listed;
  });
  channels.handle(bridge.devicesRevoke, devices.revoke);
}
