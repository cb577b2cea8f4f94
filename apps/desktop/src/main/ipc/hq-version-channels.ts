import { bridge } from "../../shared/bridge-contract.ts";
import type { HqVersionContext, RelayConnection } from "../../shared/hq.ts";
import { isLocalHqInUse } from "../../shared/settings.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import type { GatewaySupervisor } from "../hq-lifecycle/supervisor/gateway-supervisor.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

const RELAY_CONNECTIONS: readonly RelayConnection[] = [
  "connected",
  "connecting",
  "disconnected",
  "stopped",
  "disabled",
];

/** Which version the HQ of this computer is, and its restart. */
export function registerHqVersionChannels(
  channels: ChannelRegistry,
  deps: {
    /** The HQ that this run supervises. */
    readonly hqId: string;
    readonly settings: SettingsStore;
    readonly supervisor: Pick<GatewaySupervisor, "versionStatus" | "getClient">;
    readonly readLocalLabel: () => Promise<string>;
    readonly restartHq: () => Promise<unknown>;
    readonly refreshChat: () => Promise<void>;
  },
): void {
  const { hqId, settings, supervisor } = deps;

  /** Whether the pages work with this run's HQ, and not with a remote one or that of the next start. */
  const isTarget = async () => {
    const chosen = await settings.get();
    return (chosen.activeHqId ?? hqId) === hqId && isLocalHqInUse(chosen);
  };

  channels.handle(bridge.gatewayGetHqVersion, async (): Promise<HqVersionContext> => {
    const displayName = await deps.readLocalLabel();
    const canRestart = await isTarget();
    const hq = canRestart ? await supervisor.getClient().catch(() => null) : null;
    const [startedAt, relay] = await Promise.all([readStart(hq), readRelay(hq)]);
    const version = canRestart ? supervisor.versionStatus : null;
    return { hqId, displayName, canRestart, version, startedAt, relay };
  });
  channels.handle(bridge.gatewayRestart, async (expectedHqId) => {
    if (expectedHqId !== hqId || !(await isTarget())) {
      throw new Error("The local HQ target changed. Reopen Settings before restarting HQ.");
    }
    await deps.restartHq();
    await deps.refreshChat();
  });
}

const readStart = async (hq: GatewayManagementClient | null): Promise<string | null> =>
  (await hq?.health().catch(() => null))?.startedAt ?? null;

async function readRelay(hq: GatewayManagementClient | null): Promise<RelayConnection | null> {
  const status = await hq?.runtimeStatus().catch(() => null);
  return RELAY_CONNECTIONS.find((known) => known === status?.relay?.connection) ?? null;
}
