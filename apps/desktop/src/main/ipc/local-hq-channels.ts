import { bridge } from "../../shared/bridge-contract.ts";
import type { GatewayStatus } from "../../shared/hq.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { ChatTokenNotice } from "../hq-lifecycle/chat-token/rotation-notice.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

/** Which HQ the pages work with, how it is, and what it is called. */
export function registerLocalHqChannels(
  channels: ChannelRegistry,
  deps: {
    status: () => GatewayStatus;
    givenUpFor: () => Promise<string | null>;
    name: () => Promise<string>;
    label: () => Promise<string>;
    chatTokenNotice: ChatTokenNotice;
    activeHq: Pick<ActiveHq, "connectionStatus">;
  },
): void {
  const { chatTokenNotice } = deps;

  channels.handle(bridge.gatewayGetStatus, deps.status);
  channels.handle(bridge.gatewayGivenUpFor, deps.givenUpFor);
  channels.handle(bridge.gatewayName, deps.name);
  channels.handle(bridge.gatewayConnectionGet, deps.activeHq.connectionStatus);
  channels.handle(bridge.hqLabel, deps.label);
  channels.handle(bridge.chatTokenNotice, chatTokenNotice.isOpen);
  channels.handle(bridge.dismissChatTokenNotice, chatTokenNotice.close);
}
