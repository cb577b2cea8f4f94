import { bridge } from "../../shared/bridge-contract.ts";
import type { DesktopAnalytics } from "../analytics/desktop-analytics.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerUsageDataChannels(
  channels: ChannelRegistry,
  deps: { analytics: DesktopAnalytics; reportPageError: (report: unknown) => void },
): void {
  const { analytics } = deps;
  channels.handle(bridge.analyticsTrack, (event, properties) => analytics.track(event, properties));
  channels.handle(bridge.analyticsFlags, analytics.flags);
  channels.handle(bridge.analyticsGetPreference, analytics.getPreference);
  channels.handle(bridge.analyticsSetEnabled, (enabled) => {
    if (typeof enabled !== "boolean") throw new Error("Invalid analytics preference");
    return analytics.savePreference(enabled);
  });
  channels.handle(bridge.reportError, deps.reportPageError);
}
