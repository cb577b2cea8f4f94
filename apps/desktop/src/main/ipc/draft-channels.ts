import { bridge } from "../../shared/bridge-contract.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import type { Drafts } from "../../shared/settings.ts";
import type { DraftStore } from "../settings/draft-store.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerDraftChannels(
  channels: ChannelRegistry,
  deps: {
    readonly drafts: DraftStore;
    readonly localHqId: string;
    readonly profile: () => Promise<GatewayConnectionProfile>;
  },
): void {
  channels.handle(bridge.draftsRead, async () => {
    const { mode, managementBaseUrl, gatewayId } = await deps.profile();
    // Users name the HQs that they deploy, so two in different places may well have the same id.
    const hq = mode === "local" ? deps.localHqId : `${managementBaseUrl} ${gatewayId}`;
    return { hq, drafts: await deps.drafts.read().catch(nothingRead) };
  });
  channels.on(bridge.draftsWrite, deps.drafts.write);
}

/** Nor can they be written then, so that nothing of them is lost. */
function nothingRead(error: unknown): Drafts {
  console.error("[drafts] could not be read:", error);
  return {};
}
