import { mkdirSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { createRunner } from "./agent/runner.ts";
import { createScript, type Script } from "./agent/script.ts";
import { createSubagents } from "./agent/subagents.ts";
import { createUnaskedRuns } from "./agent/unasked-runs.ts";
import { type Areas, openAreas } from "./areas/areas.ts";
import { createBrowserSessions } from "./browser/browser-sessions.ts";
import { createChatServer } from "./chat/chat-server.ts";
import { createCommands } from "./chat/commands.ts";
import { createConversationLog } from "./chat/conversation-log.ts";
import { createConversations } from "./chat/conversations.ts";
import { createInputQueue } from "./chat/input-queue.ts";
import { endInterruptedRuns } from "./chat/recovery.ts";
import { createEventStream } from "./http/event-stream.ts";
import { createManagementServer } from "./http/management-server.ts";
import { createClockWatch } from "./lib/clock.ts";
import type { Bearers } from "./process/bearers.ts";
import { watchFolder } from "./process/folder-watch.ts";
import type { LaunchOptions } from "./process/launch-options.ts";
import { openIdentity } from "./process/relay-identity.ts";
import { announceRunningHq, type RunningHq } from "./process/running-files.ts";
import { agentRoutes } from "./routes/agents.ts";
import { conversationRoutes } from "./routes/conversations.ts";
import { credentialRoutes } from "./routes/credentials.ts";
import { processRoutes } from "./routes/process.ts";
import { messageRouting, runtimeRoutes } from "./routes/runtime.ts";
import { subagentRoutes } from "./routes/subagents.ts";
import { createAgentStore } from "./store/agent-store.ts";
import { createConversationStore } from "./store/conversation-store.ts";
import { createCredentialStore } from "./store/credential-store.ts";
import { openDatabase } from "./store/database.ts";
import type { OnLost } from "./store/own-file.ts";
import { createSettingsStore } from "./store/settings-store.ts";
import { isPlain } from "./trials/plain.ts";
import { createRequestLog } from "./trials/request-log.ts";
import type { Trials } from "./trials/trial-file.ts";

export interface Hq extends RunningHq {
  close(): void;
}

/** Opens the folder, ends what a crash left running, and listens. */
export async function startHq(dependencies: {
  readonly options: LaunchOptions;
  readonly bearers: Bearers;
  readonly trials: Trials;
  /** An HQ of this process that has closed: its address and its time stay. */
  readonly inPlaceOf?: RunningHq | undefined;
  readonly onShutdown: () => void;
  /** The HQ's files were replaced or removed: nothing that it still does would last. */
  readonly onLost?: OnLost;
}): Promise<Hq> {
  const { options, bearers, trials, inPlaceOf, onShutdown, onLost } = dependencies;
  const { dataDir, relayUrl } = options;
  const { startedAt } = inPlaceOf ?? { startedAt: new Date().toISOString() };
  mkdirSync(dataDir, { recursive: true, mode: 0o700 });

  const database = openDatabase(join(dataDir, "hq.db"), onLost);
  const requests = createRequestLog(dataDir);
  const events = createEventStream(() => isPlain(trials));
  const agents = createAgentStore(dataDir, events.send, onLost);
  const credentials = createCredentialStore(database);
  const settings = createSettingsStore(database);

  const store = createConversationStore(database);
  const onEvent = (type: string, conversationId: string) => events.send(type, { conversationId });
  const onChanged = (conversationId: string) => onEvent("conversation:changed", conversationId);
  const log = createConversationLog({ database, store, onChanged });
  const queue = createInputQueue(store);
  const conversations = createConversations({
    store,
    log,
    agents,
    onEvent,
    beforeArchive: (id) => areas.beforeArchive(id),
    onRemoved: (id) => areas.forgetConversation(id),
  });
  conversations.bringBackFromAhead();
  endInterruptedRuns({ store, log, queue });

  const script: Script = createScript(trials, () => areas.scenarios);
  const browsers = createBrowserSessions(log.tell);
  const runner = createRunner({
    store,
    log,
    queue,
    script,
    browsers,
    subagent: (...task) => subagents.work(...task),
    onQuestions: () => events.send("needs-you:changed"),
    speed: () => trials.current().speed ?? 1,
    closeSockets: (...close) => chat.closeConversation(...close),
  });
  const onSubagents = (agentId: string) => events.send("swarm:run-changed", { agentId });
  const subagents = createSubagents({ store, log, queue, runner, onChanged: onSubagents });
  const commands = createCommands({
    store,
    log,
    agents,
    queue,
    runner,
    script,
    routes: () => messageRouting(settings, credentials).routes,
  });
  const talk = { store, log, commands, runner, browsers, trials, requests };
  const chat = createChatServer(bearers.chat, talk);

  const areas: Areas = openAreas({
    options,
    relayToken: bearers.relay,
    database,
    events,
    agents,
    credentials,
    settings,
    store,
    log,
    conversations,
    runner,
    browsers,
    startRun: createUnaskedRuns({ store, log, runner }),
    trials,
    address: () => `http://127.0.0.1:${managementPort}`,
  });

  const identity = openIdentity(dataDir, options.gatewayId);
  const { activeRuns } = runner;
  const { capabilities } = areas;
  const onAgentRemoved = (agentId: string) => {
    runner.stopAgent(agentId);
    areas.forgetAgent(agentId);
    conversations.archiveAllOf(agentId);
  };
  const routes = {
    "GET /events": () => events.open,
    ...processRoutes({ startedAt, identity, relayUrl, capabilities, activeRuns, onShutdown }),
    ...agentRoutes(agents, store.renameAgent, onAgentRemoved),
    ...conversationRoutes(conversations),
    ...subagentRoutes(subagents),
    ...credentialRoutes(credentials),
    ...runtimeRoutes(settings, credentials, startedAt),
    ...areas.routes,
  };
  const token = bearers.management;
  const management = createManagementServer({ token, routes, trials, requests });
  // A relay offers one address for both.
  management.on("upgrade", (...upgrade) => chat.http.emit("upgrade", ...upgrade));

  const wanted = inPlaceOf ?? options;
  const managementPort: number = await listen(management, wanted.managementPort);
  const channelPort = await listen(chat.http, wanted.channelPort);
  const ports = { managementPort, channelPort, startedAt };
  const announceAgain = await announceRunningHq(dataDir, ports);
  const wasClockSet = createClockWatch();
  const endWatch = watchFolder(dataDir, {
    look() {
      if (wasClockSet()) conversations.bringBackFromAhead();
      database.tidy();
      agents.assertOwn();
      announceAgain();
    },
    onGone: () => onLost?.(dataDir),
  });

  return {
    ...ports,
    close() {
      endWatch();
      areas.close();
      runner.abandon();
      events.close();
      chat.close();
      management.close();
      management.closeAllConnections();
      database.close();
    },
  };
}

function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once("error", reject);
    server.listen(port, "127.0.0.1", () => resolve((server.address() as AddressInfo).port));
  });
}
