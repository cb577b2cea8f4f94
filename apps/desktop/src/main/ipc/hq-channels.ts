import { bridge } from "../../shared/bridge-contract.ts";
import type { ArgsOf } from "../../shared/bridge-kinds.ts";
import type { HqConnection } from "../hq-connection/hq-connection.ts";
import type { GatewayManagementClient } from "../hq-connection/management/gateway-management-client.ts";
import { createGatewayChannel } from "../messaging/create-channel.ts";
import { readTelegramApi, verifyTelegramToken } from "../messaging/telegram-token.ts";
import type { Answer, Asked, ChannelRegistry } from "./channel-registry.ts";
import { registerChatChannels } from "./chat-channels.ts";
import { registerCredentialChannels } from "./credential-channels.ts";
import { registerWorkChannels } from "./work-channels.ts";

type Client = GatewayManagementClient;

/** The client's methods that take what a page gives, and answer what it expects. */
type Answering<Method extends Asked> = {
  [Name in keyof Client]: Client[Name] extends (
    ...args: ArgsOf<Method>
  ) => Promise<Answer<Method> extends void ? unknown : Answer<Method>>
    ? Name
    : never;
}[keyof Client];

const LANGUAGE = /^[A-Za-z-]{2,8}$/;

/** Every channel whose work is done by the active HQ. */
export function registerHqChannels(
  channels: ChannelRegistry,
  connection: HqConnection,
  deps: {
    /** The tray shows how many agents there are. */
    onAgentsCounted(count: number): void;
    onSignInChanged(connector: string): void;
    saveCredential(hq: Client, key: string, value: string): Promise<void>;
    onCredentialsListed(hq: Client, keys: readonly string[]): void;
  },
): void {
  const { activeHq, browserView } = connection;
  const hq = activeHq.client;

  /** The HQ's client answers the page by itself. */
  function pass<Method extends Asked>(method: Method, name: Answering<Method>): void {
    type Call = (...args: ArgsOf<Method>) => Promise<Answer<Method>>;
    channels.handle(method, async (...args) => ((await hq())[name] as Call)(...args));
  }

  registerChatChannels(channels, connection);
  registerCredentialChannels(channels, { ...deps, hq });
  registerWorkChannels(channels, hq);

  // What agents do on their own
  pass(bridge.needsYouList, "listNeedsYou");
  pass(bridge.autonomyGet, "getAutonomy");
  pass(bridge.autonomyPatch, "patchAutonomy");
  pass(bridge.threadsList, "listThreads");
  pass(bridge.threadGet, "getThread");
  pass(bridge.goalsList, "listGoals");
  pass(bridge.goalGet, "getGoal");
  pass(bridge.routinesList, "listRoutines");
  pass(bridge.routinePatch, "patchRoutine");

  // Agents
  channels.handle(bridge.agentsList, async () => {
    const agents = await (await hq()).listAgents();
    deps.onAgentsCounted(agents.length);
    return agents;
  });
  pass(bridge.agentsGet, "getAgent");
  pass(bridge.agentsCreate, "createAgent");
  pass(bridge.agentsUpdate, "updateAgent");
  pass(bridge.agentsRemove, "removeAgent");
  pass(bridge.agentsDisable, "disableAgent");
  pass(bridge.agentsEnable, "enableAgent");
  pass(bridge.subagentsList, "listSubagents");
  pass(bridge.subagentStop, "stopSubagent");
  pass(bridge.subagentResume, "resumeSubagent");

  // What they can do and what they remember
  pass(bridge.skillsList, "skills");
  pass(bridge.skillsGet, "skill");
  pass(bridge.skillsCreate, "createSkill");
  pass(bridge.skillsUpdateContent, "updateSkillContent");
  pass(bridge.skillsInstall, "installSkill");
  pass(bridge.skillsRemove, "removeSkill");
  pass(bridge.skillsGetConfig, "skillsConfig");
  pass(bridge.skillsUpdateConfig, "updateSkillsConfig");
  // Lessons are an extra: a skill is shown without them rather than not at all.
  channels.handle(bridge.skillsLessons, (agentId, name) =>
    hq()
      .then((client) => client.lessons(agentId, name))
      .catch(() => null),
  );
  pass(bridge.skillsRetireLesson, "retireLesson");
  pass(bridge.memoryList, "memories");
  pass(bridge.memoryGet, "memory");
  pass(bridge.memoryPut, "putMemory");
  pass(bridge.memoryRemove, "removeMemory");
  pass(bridge.memoryGetConfig, "memoryConfig");
  pass(bridge.memoryUpdateConfig, "updateMemoryConfig");

  // The browser that they use, and the live view of it
  channels.handle(bridge.browserStatus, async (options) =>
    (await hq()).browserStatus(options?.refresh === true),
  );
  pass(bridge.browserInstall, "installBrowser");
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

  // The outside tools that they reach
  /** Also after a failure: the HQ may have done it, and only its answer was lost. */
  const signIn = <Told>(name: string, change: Promise<Told>) =>
    change.finally(() => deps.onSignInChanged(name));
  pass(bridge.mcpListConnectors, "mcpListServers");
  pass(bridge.mcpGetConnector, "mcpGetServer");
  pass(bridge.mcpAddConnector, "mcpAddServer");
  pass(bridge.mcpRemoveConnector, "mcpRemoveServer");
  channels.handle(bridge.mcpReconnectConnector, async (name) =>
    signIn(name, (await hq()).mcpReconnectServer(name)),
  );
  channels.handle(bridge.mcpReauthorize, async (name) =>
    signIn(name, (await hq()).mcpReauthorizeServer(name)),
  );
  channels.handle(bridge.mcpCancelAuthorization, async (name) => {
    const connector = filledIn("name", name);
    return signIn(connector, (await hq()).mcpCancelAuthorization(connector));
  });
  pass(bridge.mcpGetAllowlist, "mcpGetAllowlist");
  pass(bridge.mcpSetAllowlist, "mcpSetAllowlist");
  const { plugins } = bridge;
  pass(plugins.list, "pluginsList");
  pass(plugins.setState, "pluginSetState");
  pass(plugins.install, "pluginInstall");
  pass(plugins.remove, "pluginRemove");
  pass(plugins.reload, "pluginReload");
  pass(plugins.runtime, "runtimePlugins");

  // The messaging apps through which people reach them
  pass(bridge.channelsList, "listChannels");
  pass(bridge.channelsGet, "getChannel");
  channels.handle(bridge.channelsCreate, async (config) =>
    createGatewayChannel(await hq(), config),
  );
  pass(bridge.channelsUpdate, "updateChannel");
  pass(bridge.channelsRemove, "removeChannel");
  channels.handle(bridge.channelsVerifyTelegramToken, (token) =>
    verifyTelegramToken(readTelegramApi(process.env), token),
  );

  // Models, and how the HQ takes what the user says
  pass(bridge.modelsList, "listModels");
  pass(bridge.modelsRefresh, "refreshModels");
  pass(bridge.modelsDebug, "debugModels");
  pass(bridge.messageRoutingGetConfig, "messageRoutingConfig");
  channels.handle(bridge.messageRoutingSetMode, async (mode) => {
    if (mode !== "auto" && mode !== "ask") throw new Error('mode must be "auto" or "ask"');
    return (await hq()).updateMessageRoutingConfig({ mode });
  });
  pass(bridge.speechGetLanguage, "sttLanguage");
  channels.handle(bridge.speechSetLanguage, async (language) => {
    if (language !== null && !(typeof language === "string" && LANGUAGE.test(language))) {
      throw new Error("Choose a language from the list.");
    }
    return (await hq()).setSttLanguage(language);
  });
}

/** Refuses an argument that a page may have left empty. */
function filledIn(what: string, value: string): string {
  if (typeof value === "string" && value.trim() !== "") return value;
  throw new Error(`${what} must be a non-empty string`);
}
