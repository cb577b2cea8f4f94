import { bridge } from "../../shared/bridge-contract.ts";
import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import type { Drafts } from "../../shared/settings.ts";
import { remoteHqName } from "../hq-connection/active-hq/hq-switch.ts";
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
  const hqName = async () => {
    const profile = await deps.profile();
    return profile.mode === "local" ? deps.localHqId : remoteHqName(profile);
  };
  channels.handle(bridge.draftsRead, async () => ({
    hq: await hqName(),
    drafts: await deps.drafts.read().catch(nothingRead),
  }));
  channels.handle(bridge.draftsHq, hqName);
  channels.on(bridge.draftsWrite, deps.drafts.write);
}

/** Drafts that can't be read aren't overwritten either, so none is lost. */
function nothingRead(error: unknown): Drafts {
  console.error("[drafts] could not be read:", error);
  return {};
}
