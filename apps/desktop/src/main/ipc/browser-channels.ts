import { bridge } from "../../shared/bridge-contract.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { BrowserViewClient } from "../hq-connection/sockets/browser-view.ts";
import type { ChannelRegistry } from "./channel-registry.ts";
import { filledIn } from "./filled-in.ts";

/** The browser that agents use, and the live view of it. */
export function registerBrowserChannels(
  channels: ChannelRegistry,
  { hq, browserView }: { hq: ActiveHq["client"]; browserView: BrowserViewClient },
): void {
  channels.handle(bridge.browserStatus, async (options) =>
    (await hq()).browserStatus(options?.refresh === true),
  );
  channels.handle(bridge.browserInstall, async () => (await hq()).installBrowser());
  channels.handle(bridge.browserProfilesList, async (agentId) =>
    (await hq()).browserProfiles(filledIn("agentId", agentId)),
  );
  channels.handle(bridge.browserProfilesDelete, async (agentId, name) => {
    const client = await hq();
    await client.removeBrowserProfile(filledIn("agentId", agentId), filledIn("name", name));
  });

  channels.handle(bridge.browserViewStart, browserView.start);
  channels.on(bridge.browserViewSend, browserView.send);
  channels.handle(bridge.browserViewStop, browserView.stop);
}
