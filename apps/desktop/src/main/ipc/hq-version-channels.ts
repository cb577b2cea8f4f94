import { bridge } from "../../shared/bridge-contract.ts";
import type { HqVersionContext } from "../../shared/hq.ts";
import type { GatewaySupervisor } from "../hq-lifecycle/supervisor/gateway-supervisor.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** Which version the HQ of this computer is, and its restart. */
export function registerHqVersionChannels(
  channels: ChannelRegistry,
  deps: {
    /** The HQ that this run supervises. */
    readonly hqId: string;
    /** Whether the pages work with it, and not with a remote one. */
    readonly isActive: () => Promise<boolean>;
    readonly supervisor: Pick<GatewaySupervisor, "versionStatus" | "getClient">;
    readonly readLocalLabel: () => Promise<string>;
    readonly restartHq: () => Promise<unknown>;
    readonly refreshChat: () => Promise<void>;
  },
): void {
  const { hqId, isActive, supervisor } = deps;

  channels.handle(bridge.gatewayGetHqVersion, async (): Promise<HqVersionContext> => {
    const displayName = await deps.readLocalLabel();
    const canRestart = await isActive();
    const hq = canRestart ? await supervisor.getClient().catch(() => null) : null;
    const [health, status] = await Promise.all([
      hq?.health().catch(() => null),
      hq?.runtimeStatus().catch(() => null),
    ]);
    return {
      hqId,
      displayName,
      canRestart,
      version: canRestart ? supervisor.versionStatus : null,
      startedAt: health?.startedAt ?? null,
      relay: status?.relay?.connection ?? null,
    };
  });
  channels.handle(bridge.gatewayRestart, async (expectedHqId) => {
    if (expectedHqId !== hqId || !(await isActive())) {
      throw new Error("The local HQ target changed. Reopen Settings before restarting HQ.");
    }
    await deps.restartHq();
    await deps.refreshChat();
  });
}
