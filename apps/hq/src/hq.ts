import { mkdirSync } from "node:fs";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createRunner } from "./agent/runner.ts";
import { scriptFor } from "./agent/script.ts";
import { createSubagents } from "./agent/subagents.ts";
import { createChatServer } from "./chat/chat-server.ts";
import { createCommands } from "./chat/commands.ts";
import { createConversationLog } from "./chat/conversation-log.ts";
import { createConversations } from "./chat/conversations.ts";
import { createInputQueue } from "./chat/input-queue.ts";
import { endInterruptedRuns } from "./chat/recovery.ts";
import { createEventStream } from "./http/event-stream.ts";
import { createManagementServer } from "./http/management-server.ts";
import type { Bearers, LaunchOptions } from "./process/launch-options.ts";
import { openIdentity } from "./process/relay-identity.ts";
import { announceRunningHq } from "./process/running-files.ts";
import { agentRoutes } from "./routes/agents.ts";
import { conversationRoutes } from "./routes/conversations.ts";
import { credentialRoutes } from "./routes/credentials.ts";
import { processRoutes } from "./routes/process.ts";
import { runtimeRoutes } from "./routes/runtime.ts";
import { subagentRoutes } from "./routes/subagents.ts";
import { createAgentStore } from "./store/agent-store.ts";
import { createConversationStore } from "./store/conversation-store.ts";
import { createCredentialStore } from "./store/credential-store.ts";
import { openDatabase } from "./store/database.ts";
import { createSettingsStore } from "./store/settings-store.ts";

export interface Hq {
  readonly managementPort: number;
  readonly channelPort: number;
  close(): Promise<void>;
}

/** Opens the folder, finishes what a crash left, and listens. */
export async function startHq(
  options: LaunchOptions,
  bearers: Bearers,
  onShutdown: () => void,
): Promise<Hq> {
  const { dataDir } = options;
  const startedAt = new Date().toISOString();
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });
  const database = openDatabase(join(dataDir, "hq.db"));

  const events = createEventStream();
  const tellConversation = (type: string, conversationId: string) =>
    events.send(type, { conversationId });
  const agents = createAgentStore(dataDir, events.send);
  const credentials = createCredentialStore(database);
  const store = createConversationStore(database);
  const log = createConversationLog({
    database,
    store,
    onChanged: (conversationId) => tellConversation("conversation:changed", conversationId),
  });
  const queue = createInputQueue(store);
  endInterruptedRuns({ store, log, queue });

  const runner = createRunner({
    store,
    log,
    queue,
    script: scriptFor,
    subagent: (...task) => subagents.work(...task),
    closeSockets: (...close) => chat.closeConversation(...close),
  });
  const subagents = createSubagents({
    store,
    log,
    queue,
    runner,
    onChanged: (agentId) => events.send("swarm:run-changed", { agentId }),
  });
  const commands = createCommands({ store, log, agents, queue, runner, script: scriptFor });
  const chat = createChatServer({ token: bearers.chat, store, log, commands, runner });
  const conversations = createConversations({ store, log, agents, onEvent: tellConversation });
  const management = createManagementServer({
    token: bearers.management,
    events,
    routes: {
      ...processRoutes({
        startedAt,
        identity: openIdentity(dataDir, options.gatewayId),
        activeRuns: runner.activeRuns,
        onShutdown,
      }),
      ...agentRoutes(agents, store.renameAgent),
      ...conversationRoutes(conversations),
      ...subagentRoutes(subagents),
      ...credentialRoutes(credentials),
      ...runtimeRoutes(createSettingsStore(database), credentials, startedAt),
    },
  });

  const managementPort = await listen(management, options.managementPort);
  const channelPort = await listen(chat.http, options.channelPort);
  announceRunningHq(dataDir, { managementPort, channelPort, startedAt });

  return {
    managementPort,
    channelPort,
    async close() {
      events.close();
      chat.close();
      management.close();
      management.closeAllConnections();
      database.close();
    },
  };
}

function listen(server: import("node:http").Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => resolve((server.address() as AddressInfo).port));
  });
}
