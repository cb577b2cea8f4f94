import { bridge } from "../../shared/bridge-contract.ts";
import type { ActiveHq } from "../hq-connection/active-hq/active-hq.ts";
import type { ChannelRegistry } from "./channel-registry.ts";

export function registerSubagentChannels(channels: ChannelRegistry, hq: ActiveHq["client"]): void {
  channels.handle(bridge.subagentsList, async (conversationId) =>
    (await hq()).listSubagents(conversationId),
  );
  channels.handle(bridge.subagentStop, async (id) => (await hq()).stopSubagent(id));
  channels.handle(bridge.subagentResume, async (id, message, requestId) =>
    (await hq()).resumeSubagent(id, message, requestId),
  );
}
