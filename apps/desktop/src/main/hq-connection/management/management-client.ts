import {
  lessonBook,
  type MemoryConfig,
  type MemoryInput,
  memory,
  memoryConfig,
  type SkillsConfig,
  skill,
  skillsConfig,
} from "../../../shared/agents.ts";
import {
  type SubagentActionResult,
  type SubagentEntry,
  subagentAction,
  subagents,
} from "../../../shared/conversations.ts";
import {
  type BrowserInstall,
  type BrowserProfile,
  browserProfiles,
  browserStatus,
  messageRouting,
  speechConfig,
  startedInstall,
} from "../../../shared/hq.ts";
import {
  type ConnectorConfig,
  connector,
  type PluginInstallRequest,
  type PluginPatch,
  type PluginRecord,
  plugin,
  pluginInstallAnswer,
  plugins,
} from "../../../shared/integrations.ts";
import { keyCheck, runtimePlugins } from "../../../shared/models.ts";
import { list, text, wholeList } from "../../../shared/reader.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { answerText } from "./hq-fetch.ts";
import { DELETE, decoded, GET, HqRequests, PATCH, POST, PUT, type Route } from "./hq-requests.ts";

/** What agents work with: skills, memory, browser, connectors, plugins and sub-agents. */
export class ManagementClient extends HqRequests {
  // Skills

  skills = (agentId: string) => this.json(GET`/agents/${agentId}/skills`, list(skill));

  skill = (agentId: string, name: string) =>
    this.jsonOrNull(GET`/agents/${agentId}/skills/${name}`, skill);

  createSkill = (agentId: string, name: string, description: string, content: string) =>
    this.done(POST`/agents/${agentId}/skills`, { body: { name, description, content } });

  updateSkillContent = (agentId: string, name: string, content: string) =>
    this.done(PUT`/agents/${agentId}/skills/${name}`, { body: { content } });

  installSkill = (agentId: string, source: string, name?: string) =>
    this.done(POST`/agents/${agentId}/skills/install`, { body: { source, name } });

  removeSkill = (agentId: string, name: string) =>
    this.done(DELETE`/agents/${agentId}/skills/${name}`);

  skillsConfig = (agentId: string) =>
    this.json(GET`/agents/${agentId}/skills/config`, skillsConfig);

  updateSkillsConfig = (agentId: string, config: SkillsConfig) =>
    this.json(PATCH`/agents/${agentId}/skills/config`, skillsConfig, { body: config });

  lessons = (agentId: string, skillName: string) =>
    this.json(GET`/agents/${agentId}/skills/${skillName}/lessons`, lessonBook);

  retireLesson = (agentId: string, skillName: string, lessonId: string) =>
    this.json(DELETE`/agents/${agentId}/skills/${skillName}/lessons/${lessonId}`, lessonBook);

  // Memory

  memories = (agentId: string) => this.json(GET`/agents/${agentId}/memory`, list(memory, "name"));

  memory = (agentId: string, name: string) =>
    this.jsonOrNull(GET`/agents/${agentId}/memory/${name}`, memory);

  putMemory = (agentId: string, name: string, input: MemoryInput) =>
    this.done(PUT`/agents/${agentId}/memory/${name}`, { body: input });

  removeMemory = (agentId: string, name: string) =>
    this.done(DELETE`/agents/${agentId}/memory/${name}`);

  memoryConfig = (agentId: string) =>
    this.json(GET`/agents/${agentId}/memory/config`, memoryConfig);

  updateMemoryConfig = (agentId: string, patch: Partial<MemoryConfig>) =>
    this.json(PATCH`/agents/${agentId}/memory/config`, memoryConfig, { body: patch });

  // Voice input and message routing

  async sttLanguage(): Promise<string | null> {
    const { config } = await this.json(GET`/speech/config`, speechConfig);
    return config?.stt?.language ?? null;
  }

  async setSttLanguage(language: string | null): Promise<string | null> {
    const patch = { stt: { language } };
    const { config } = await this.json(PATCH`/speech/config`, speechConfig, { body: patch });
    return config?.stt?.language ?? null;
  }

  messageRoutingConfig = () => this.json(GET`/message-routing/config`, messageRouting);

  updateMessageRoutingConfig = (patch: { readonly mode: "auto" | "ask" }) =>
    this.json(PATCH`/message-routing/config`, messageRouting, { body: patch });

  // The browser that agents use

  /** A refresh starts a real browser to see whether it works: two at once could disturb each other. */
  browserStatus = (refresh: boolean) =>
    this.json(
      GET`/browser/status`,
      browserStatus,
      refresh ? { query: { refresh: 1 }, once: true } : {},
    );

  async installBrowser(): Promise<BrowserInstall> {
    return (await this.json(POST`/browser/install`, startedInstall)).install;
  }

  async browserProfiles(agentId: string): Promise<readonly BrowserProfile[]> {
    return (await this.json(GET`/agents/${agentId}/browser/profiles`, browserProfiles)).profiles;
  }

  removeBrowserProfile = (agentId: string, name: string) =>
    this.done(DELETE`/agents/${agentId}/browser/profiles/${name}`);

  // Keys of AI providers

  /** What the last check found; asks nobody. */
  providerKeyCheck = (provider: string, name: string) =>
    this.json(GET`/credentials/provider/${provider}/${name}/check`, keyCheck);

  /** Lets the HQ ask the provider. */
  checkProviderKey = (provider: string, name: string) =>
    this.json(POST`/credentials/provider/${provider}/${name}/check`, keyCheck);

  // Connectors

  mcpListServers = () => this.json(GET`/runtime/mcp/servers`, list(connector, "name"));

  mcpGetServer = (name: string) => this.json(GET`/runtime/mcp/servers/${name}`, connector);

  mcpAddServer = (config: ConnectorConfig) =>
    this.json(POST`/runtime/mcp/servers`, connector, { body: config });

  mcpRemoveServer = (name: string) => this.done(DELETE`/runtime/mcp/servers/${name}`);

  mcpReconnectServer = (name: string) =>
    this.json(POST`/runtime/mcp/servers/${name}/reconnect`, connector);

  mcpReauthorizeServer = (name: string) =>
    this.json(POST`/runtime/mcp/servers/${name}/reauthorize`, connector);

  mcpCancelAuthorization = (name: string) =>
    this.done(POST`/runtime/mcp/servers/${name}/cancel-authorization`);

  mcpGetAllowlist = () => this.json(GET`/runtime/mcp/allowlist`, wholeList(text));

  mcpSetAllowlist = (patterns: readonly string[]) =>
    this.done(PUT`/runtime/mcp/allowlist`, { body: patterns });

  // Plugins

  async pluginsList(): Promise<readonly PluginRecord[]> {
    return (await this.json(GET`/plugins`, plugins)).records;
  }

  pluginSetState = (name: string, patch: PluginPatch) =>
    this.json(PUT`/plugins/${name}`, plugin, { body: patch });

  pluginInstall = ({ source, name }: PluginInstallRequest) =>
    this.json(POST`/plugins/install`, pluginInstallAnswer, {
      body: { source, name: name || undefined },
    });

  pluginRemove = (name: string) => this.done(DELETE`/plugins/${name}`);

  pluginReload = () => this.done(POST`/plugins/reload`);

  runtimePlugins = () => this.json(GET`/runtime/plugins`, runtimePlugins);

  // Sub-agents

  async listSubagents(conversationId: string): Promise<readonly SubagentEntry[]> {
    return (await this.json(GET`/conversations/${conversationId}/subagents`, subagents)).subagents;
  }

  stopSubagent = (id: string) => this.#tellSubagent(POST`/subagents/${id}/stop`);

  resumeSubagent = (id: string, message: string, requestId?: string) =>
    this.#tellSubagent(POST`/subagents/${id}/resume`, { message, requestId });

  /** The HQ answers 409 when a sub-agent can't do that now, which the user should read. */
  async #tellSubagent(route: Route, body?: unknown): Promise<SubagentActionResult> {
    const answer = await this.send(route, { body });
    if (answer.status !== 409) return decoded(answer, route.name, subagentAction);
    const text = await answerText(answer);
    const refusal = parseJson(text);
    const reason = isRecord(refusal) && typeof refusal.error === "string" ? refusal.error : "";
    return {
      ok: false,
      reason: (reason || text).trim() || "the sub-agent refused this action (409)",
    };
  }
}
