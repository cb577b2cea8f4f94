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
import { list, type Reader, text, wholeList } from "../../../shared/reader.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { pathSegment } from "../../lib/path-segment.ts";
import { answerText, type HqRequest } from "./hq-fetch.ts";
import { decoded, HqRequests } from "./hq-requests.ts";

interface Route {
  readonly path: string;
  /** For the log, without the names of the user's things. */
  readonly name: string;
}

const at = (texts: TemplateStringsArray, ...names: string[]): Route => ({
  path: String.raw({ raw: texts }, ...names.map(pathSegment)),
  name: texts.join("…"),
});

/** What agents work with: skills, memory, browser, connectors, plugins and sub-agents. */
export class ManagementClient extends HqRequests {
  // Skills

  skills = (agentId: string) => this.#json("GET", at`/agents/${agentId}/skills`, list(skill));

  skill = (agentId: string, name: string) =>
    this.#jsonIfThere(at`/agents/${agentId}/skills/${name}`, skill);

  createSkill = (agentId: string, name: string, description: string, content: string) =>
    this.#done("POST", at`/agents/${agentId}/skills`, { name, description, content });

  updateSkillContent = (agentId: string, name: string, content: string) =>
    this.#done("PUT", at`/agents/${agentId}/skills/${name}`, { content });

  installSkill = (agentId: string, source: string, name?: string) =>
    this.#done("POST", at`/agents/${agentId}/skills/install`, { source, name });

  removeSkill = (agentId: string, name: string) =>
    this.#done("DELETE", at`/agents/${agentId}/skills/${name}`);

  skillsConfig = (agentId: string) =>
    this.#json("GET", at`/agents/${agentId}/skills/config`, skillsConfig);

  updateSkillsConfig = (agentId: string, config: SkillsConfig) =>
    this.#json("PATCH", at`/agents/${agentId}/skills/config`, skillsConfig, config);

  lessons = (agentId: string, skillName: string) =>
    this.#json("GET", at`/agents/${agentId}/skills/${skillName}/lessons`, lessonBook);

  retireLesson = (agentId: string, skillName: string, lessonId: string) =>
    this.#json(
      "DELETE",
      at`/agents/${agentId}/skills/${skillName}/lessons/${lessonId}`,
      lessonBook,
    );

  // Memory

  memories = (agentId: string) =>
    this.#json("GET", at`/agents/${agentId}/memory`, list(memory, "name"));

  memory = (agentId: string, name: string) =>
    this.#jsonIfThere(at`/agents/${agentId}/memory/${name}`, memory);

  putMemory = (agentId: string, name: string, input: MemoryInput) =>
    this.#done("PUT", at`/agents/${agentId}/memory/${name}`, input);

  removeMemory = (agentId: string, name: string) =>
    this.#done("DELETE", at`/agents/${agentId}/memory/${name}`);

  memoryConfig = (agentId: string) =>
    this.#json("GET", at`/agents/${agentId}/memory/config`, memoryConfig);

  updateMemoryConfig = (agentId: string, patch: Partial<MemoryConfig>) =>
    this.#json("PATCH", at`/agents/${agentId}/memory/config`, memoryConfig, patch);

  // Voice input and message routing

  async sttLanguage(): Promise<string | null> {
    const { config } = await this.#json("GET", at`/speech/config`, speechConfig);
    return config?.stt?.language ?? null;
  }

  async setSttLanguage(language: string | null): Promise<string | null> {
    const patch = { stt: { language } };
    const { config } = await this.#json("PATCH", at`/speech/config`, speechConfig, patch);
    return config?.stt?.language ?? null;
  }

  messageRoutingConfig = () => this.#json("GET", at`/message-routing/config`, messageRouting);

  updateMessageRoutingConfig = (patch: { readonly mode: "auto" | "ask" }) =>
    this.#json("PATCH", at`/message-routing/config`, messageRouting, patch);

  // The browser that agents use

  /** A refresh starts a real browser to see whether it works: two at once could disturb each other. */
  browserStatus = (refresh: boolean) =>
    refresh
      ? this.json("GET /browser/status", "GET", "/browser/status?refresh=1", browserStatus, {
          once: true,
        })
      : this.#json("GET", at`/browser/status`, browserStatus);

  async installBrowser(): Promise<BrowserInstall> {
    return (await this.#json("POST", at`/browser/install`, startedInstall)).install;
  }

  async browserProfiles(agentId: string): Promise<readonly BrowserProfile[]> {
    const route = at`/agents/${agentId}/browser/profiles`;
    return (await this.#json("GET", route, browserProfiles)).profiles;
  }

  removeBrowserProfile = (agentId: string, name: string) =>
    this.#done("DELETE", at`/agents/${agentId}/browser/profiles/${name}`);

  // Keys of AI providers

  /** What the last check found; asks nobody. */
  providerKeyCheck = (provider: string, name: string) =>
    this.#json("GET", at`/credentials/provider/${provider}/${name}/check`, keyCheck);

  /** Lets the HQ ask the provider. */
  checkProviderKey = (provider: string, name: string) =>
    this.#json("POST", at`/credentials/provider/${provider}/${name}/check`, keyCheck);

  // Connectors

  mcpListServers = () => this.#json("GET", at`/runtime/mcp/servers`, list(connector, "name"));

  mcpGetServer = (name: string) => this.#json("GET", at`/runtime/mcp/servers/${name}`, connector);

  mcpAddServer = (config: ConnectorConfig) =>
    this.#json("POST", at`/runtime/mcp/servers`, connector, config);

  mcpRemoveServer = (name: string) => this.#done("DELETE", at`/runtime/mcp/servers/${name}`);

  mcpReconnectServer = (name: string) =>
    this.#json("POST", at`/runtime/mcp/servers/${name}/reconnect`, connector);

  mcpReauthorizeServer = (name: string) =>
    this.#json("POST", at`/runtime/mcp/servers/${name}/reauthorize`, connector);

  mcpCancelAuthorization = (name: string) =>
    this.#done("POST", at`/runtime/mcp/servers/${name}/cancel-authorization`);

  mcpGetAllowlist = () => this.#json("GET", at`/runtime/mcp/allowlist`, wholeList(text));

  mcpSetAllowlist = (patterns: readonly string[]) =>
    this.#done("PUT", at`/runtime/mcp/allowlist`, patterns);

  // Plugins

  async pluginsList(): Promise<readonly PluginRecord[]> {
    return (await this.#json("GET", at`/plugins`, plugins)).records;
  }

  pluginSetState = (name: string, patch: PluginPatch) =>
    this.#json("PUT", at`/plugins/${name}`, plugin, patch);

  pluginInstall = ({ source, name }: PluginInstallRequest) =>
    this.#json("POST", at`/plugins/install`, pluginInstallAnswer, {
      source,
      name: name || undefined,
    });

  pluginRemove = (name: string) => this.#done("DELETE", at`/plugins/${name}`);

  pluginReload = () => this.#done("POST", at`/plugins/reload`);

  runtimePlugins = () => this.#json("GET", at`/runtime/plugins`, runtimePlugins);

  // Sub-agents

  async listSubagents(conversationId: string): Promise<readonly SubagentEntry[]> {
    const route = at`/conversations/${conversationId}/subagents`;
    return (await this.#json("GET", route, subagents)).subagents;
  }

  stopSubagent = (id: string) => this.#action(at`/subagents/${id}/stop`);

  resumeSubagent = (id: string, message: string, requestId?: string) =>
    this.#action(at`/subagents/${id}/resume`, { message, requestId });

  // One request

  /** The HQ answers 409 when a sub-agent can't do that now, which the user should read. */
  async #action({ path, name }: Route, body?: unknown): Promise<SubagentActionResult> {
    const answer = await this.send("POST", path, { body });
    if (answer.status !== 409) return decoded(answer, `POST ${name}`, subagentAction);
    const text = await answerText(answer);
    const refusal = parseJson(text);
    const reason = isRecord(refusal) && typeof refusal.error === "string" ? refusal.error : "";
    return {
      ok: false,
      reason: (reason || text).trim() || "the sub-agent refused this action (409)",
    };
  }

  #jsonIfThere<T>({ path, name }: Route, reader: Reader<T>): Promise<T | null> {
    return this.jsonOrNull(`GET ${name}`, path, reader);
  }

  /** Only the status counts, as where the HQ has nothing to say. */
  #done(method: HqRequest["method"], { path, name }: Route, body?: unknown): Promise<void> {
    return this.done(`${method} ${name}`, method, path, { body });
  }

  #json<T>(
    method: HqRequest["method"],
    { path, name }: Route,
    reader: Reader<T>,
    body?: unknown,
  ): Promise<T> {
    return this.json(`${method} ${name}`, method, path, reader, { body });
  }
}
