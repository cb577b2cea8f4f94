import { bridge } from "../../shared/bridge-contract.ts";
import type { ChannelRegistry } from "./channel-registry.ts";
import type { DirectHq } from "./direct-hq.ts";

export function registerSubagentChannels(channels: ChannelRegistry, directHq: DirectHq): void {
  const hq = () => directHq("Sub-agent API");
  channels.handle(bridge.subagentsList, async (conversationId) =>
    (await hq()).listSubagents(conversationId),
  );
  channels.handle(bridge.subagentStop, async (id) => (await hq()).stopSubagent(id));
  channels.handle(bridge.subagentResume, async (id, message, requestId) =>
    (await hq()).resumeSubagent(id, message, requestId),
  );
}
