import type {
  AgentPatch,
  MemoryConfig,
  MemoryInput,
  SkillsConfig,
} from "../../../shared/agents.ts";
import type { SubagentActionResult, SubagentEntry } from "../../../shared/conversations.ts";
import type { BrowserInstall, BrowserProfile } from "../../../shared/hq.ts";
import type {
  ConnectorConfig,
  PluginInstallRequest,
  PluginPatch,
  PluginRecord,
} from "../../../shared/integrations.ts";
import { parseJson } from "../../../shared/json.ts";
import { isRecord } from "../../../shared/records.ts";
import { pathSegment } from "../../lib/path-segment.ts";
import { anything, list, type Reader, text, wholeList } from "../../lib/reader.ts";
import { HqRefusedError } from "../../lib/transport-failure.ts";
import { lessonBook, memory, memoryConfig, skill, skillsConfig } from "./answers/agents.ts";
import { messagePage, subagentAction, subagents, swarmRuns } from "./answers/conversations.ts";
import {
  browserProfiles,
  browserStatus,
  health,
  messageRouting,
  speechConfig,
  startedInstall,
} from "./answers/hq.ts";
import { connector, plugin, pluginInstallAnswer, plugins } from "./answers/integrations.ts";
import { keyCheck, runtimePlugins } from "./answers/models.ts";
import {
  answerText,
  askHq,
  askHqOnce,
  type HqRequest,
  hqJson,
  isWebPage,
  type ManagementAccess,
} from "./hq-fetch.ts";

/** The HQ's words reach the user as they are. */
class DirectClientError extends HqRefusedError {
  override readonly name = "DirectClientError";

  constructor(status: number, body: string) {
    super(`Management API error ${status}: ${body}`, status, body);
  }
}

/** What doesn't exist is an answer, unless it is a relay that says so: then the HQ is away. */
export const nullIfMissing = <T>(read: Promise<T>): Promise<T | null> =>
  read.catch((error) => {
    const isMissing = error instanceof DirectClientError && error.status === 404;
    if (isMissing && !isWebPage(error.body)) return null;
    throw error;
  });

interface Route {
  readonly path: string;
  /** For the log, without the names of the user's things. */
  readonly name: string;
}

const at = (texts: TemplateStringsArray, ...names: string[]): Route => ({
  path: String.raw({ raw: texts }, ...names.map(pathSegment)),
  name: texts.join("…"),
});

/**
 * The client of what agents work with: skills, memory, browser, connectors, plugins and sub-agents.
 * Every answer is JSON.
 */
export class ManagementClient {
  readonly #access: ManagementAccess;

  constructor(baseUrl: string, token: string, headers: ManagementAccess["headers"] = {}) {
    this.#access = { managementBaseUrl: baseUrl, managementToken: token, headers };
  }

  // The HQ itself

  health = () => this.#json("GET", at`/health`, health);

  info = () => this.#json("GET", at`/info`, anything);

  shutdown = () => this.#json("POST", at`/lifecycle/shutdown`, anything);

  getChannelHealth = () => this.#json("GET", at`/channels/health`, anything);

  postChannelHealth = (entries: readonly object[]) =>
    this.#json("POST", at`/channels/health`, anything, entries);

  updateAgentConfig = (agentId: string, patch: AgentPatch) =>
    this.#json("PATCH", at`/agents/${agentId}/config`, anything, patch);

  // Skills

  skills = (agentId: string) => this.#json("GET", at`/agents/${agentId}/skills`, list(skill));

  skill = (agentId: string, name: string) =>
    this.#json("GET", at`/agents/${agentId}/skills/${name}`, skill);

  createSkill = (agentId: string, name: string, description: string, content: string) =>
    this.#json("POST", at`/agents/${agentId}/skills`, skill, { name, description, content });

  updateSkillContent = (agentId: string, name: string, content: string) =>
    this.#json("PUT", at`/agents/${agentId}/skills/${name}`, anything, { content });

  installSkill = (agentId: string, source: string, name?: string) =>
    this.#jsonSlowly("POST", at`/agents/${agentId}/skills/install`, anything, { source, name });

  removeSkill = (agentId: string, name: string) =>
    this.#json("DELETE", at`/agents/${agentId}/skills/${name}`, anything);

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
    this.#json("GET", at`/agents/${agentId}/memory/${name}`, memory);

  putMemory = (agentId: string, name: string, input: MemoryInput) =>
    this.#json("PUT", at`/agents/${agentId}/memory/${name}`, anything, input);

  removeMemory = (agentId: string, name: string) =>
    this.#json("DELETE", at`/agents/${agentId}/memory/${name}`, anything);

  memoryConfig = (agentId: string) =>
    this.#json("GET", at`/agents/${agentId}/memory/config`, memoryConfig);

  updateMemoryConfig = (agentId: string, patch: Partial<MemoryConfig>) =>
    this.#json("PATCH", at`/agents/${agentId}/memory/config`, memoryConfig, patch);

  // Voice input and message routing

  async sttLanguage(): Promise<string | null> {
    return (await this.#json("GET", at`/speech/config`, speechConfig)).config.stt.language;
  }

  async setSttLanguage(language: string | null): Promise<string | null> {
    const patch = { stt: { language } };
    return (await this.#json("PATCH", at`/speech/config`, speechConfig, patch)).config.stt.language;
  }

  messageRoutingConfig = () => this.#json("GET", at`/message-routing/config`, messageRouting);

  updateMessageRoutingConfig = (patch: { readonly mode: "auto" | "ask" }) =>
    this.#json("PATCH", at`/message-routing/config`, messageRouting, patch);

  // The browser that agents use

  /** A refresh starts a real browser to see whether it works: two at once could disturb each other. */
  browserStatus = (refresh: boolean) =>
    refresh
      ? this.#jsonSlowly("GET", at`/browser/status?refresh=1`, browserStatus)
      : this.#json("GET", at`/browser/status`, browserStatus);

  async installBrowser(): Promise<BrowserInstall> {
    return (await this.#json("POST", at`/browser/install`, startedInstall)).install;
  }

  async browserProfiles(agentId: string): Promise<BrowserProfile[]> {
    const route = at`/agents/${agentId}/browser/profiles`;
    return (await this.#json("GET", route, browserProfiles)).profiles;
  }

  removeBrowserProfile = (agentId: string, name: string) =>
    this.#json("DELETE", at`/agents/${agentId}/browser/profiles/${name}`, anything);

  // Keys of AI providers

  updateCredentials = (providerApiKeys: Readonly<Record<string, string>>) =>
    this.#json("POST", at`/credentials`, anything, providerApiKeys);

  /** What the last check found; asks nobody. */
  providerKeyCheck = (provider: string, name: string) =>
    this.#json("GET", at`/credentials/provider/${provider}/${name}/check`, keyCheck);

  /** Lets the HQ ask the provider. */
  checkProviderKey = (provider: string, name: string) =>
    this.#jsonSlowly("POST", at`/credentials/provider/${provider}/${name}/check`, keyCheck);

  // Connectors

  mcpListServers = () => this.#json("GET", at`/runtime/mcp/servers`, list(connector, "name"));

  mcpGetServer = (name: string) => this.#json("GET", at`/runtime/mcp/servers/${name}`, connector);

  mcpAddServer = (config: ConnectorConfig) =>
    this.#jsonSlowly("POST", at`/runtime/mcp/servers`, connector, config);

  mcpRemoveServer = (name: string) =>
    this.#json("DELETE", at`/runtime/mcp/servers/${name}`, anything);

  mcpReconnectServer = (name: string) =>
    this.#jsonSlowly("POST", at`/runtime/mcp/servers/${name}/reconnect`, connector);

  mcpReauthorizeServer = (name: string) =>
    this.#jsonSlowly("POST", at`/runtime/mcp/servers/${name}/reauthorize`, connector);

  mcpCancelAuthorization = (name: string) =>
    this.#json("POST", at`/runtime/mcp/servers/${name}/cancel-authorization`, anything);

  mcpGetAllowlist = () => this.#json("GET", at`/runtime/mcp/allowlist`, wholeList(text));

  mcpSetAllowlist = (patterns: readonly string[]) =>
    this.#json("PUT", at`/runtime/mcp/allowlist`, anything, patterns);

  // Plugins

  async pluginsList(): Promise<PluginRecord[]> {
    return (await this.#json("GET", at`/plugins`, plugins)).records;
  }

  pluginSetState = (name: string, patch: PluginPatch) =>
    this.#jsonSlowly("PUT", at`/plugins/${name}`, plugin, patch);

  pluginInstall = ({ source, name }: PluginInstallRequest) =>
    this.#jsonSlowly("POST", at`/plugins/install`, pluginInstallAnswer, {
      source,
      name: name || undefined,
    });

  pluginRemove = (name: string) => this.#json("DELETE", at`/plugins/${name}`, anything);

  pluginReload = () => this.#jsonSlowly("POST", at`/plugins/reload`, anything);

  runtimePlugins = () => this.#json("GET", at`/runtime/plugins`, runtimePlugins);

  // Sub-agents

  async listSubagents(conversationId: string): Promise<SubagentEntry[]> {
    const route = at`/conversations/${conversationId}/subagents`;
    return (await this.#json("GET", route, subagents)).subagents;
  }

  stopSubagent = (id: string) => this.#action(at`/subagents/${id}/stop`, subagentRefusal);

  resumeSubagent = (id: string, message: string, requestId?: string) =>
    this.#action(at`/subagents/${id}/resume`, subagentRefusal, { message, requestId });

  conversationMessages = (id: string, before?: string) =>
    this.#json(
      "GET",
      before
        ? at`/conversations/${id}/messages?before=${before}`
        : at`/conversations/${id}/messages`,
      messagePage,
    );

  // Swarms

  async listSwarmRuns(agentId: string): Promise<unknown[]> {
    return (await this.#json("GET", at`/agents/${agentId}/swarm/runs`, swarmRuns)).runs;
  }

  getSwarmRun = (agentId: string, runId: string) =>
    this.#json("GET", at`/agents/${agentId}/swarm/runs/${runId}`, anything);

  cancelSwarmWorker = (agentId: string, runId: string, workerId: string) =>
    this.#action(
      at`/agents/${agentId}/swarm/runs/${runId}/workers/${workerId}/cancel`,
      workerRefusal,
      {},
    );

  sendSwarmWorker = (agentId: string, runId: string, workerId: string, message: string) =>
    this.#action(
      at`/agents/${agentId}/swarm/runs/${runId}/workers/${workerId}/send`,
      workerRefusal,
      { message },
    );

  // One request

  /** The HQ answers 409 when a sub-agent or worker can't do that now, which the user should read. */
  async #action(
    route: Route,
    refusal: (body: string) => SubagentActionResult,
    body?: unknown,
  ): Promise<SubagentActionResult> {
    try {
      return await this.#json("POST", route, subagentAction, body);
    } catch (error) {
      if (!(error instanceof DirectClientError) || error.status !== 409) throw error;
      return refusal(error.body);
    }
  }

  /** For what the HQ has to fetch or to ask others for: it lasts as long as the HQ takes. */
  #jsonSlowly<T>(
    method: HqRequest["method"],
    route: Route,
    reader: Reader<T>,
    body?: unknown,
  ): Promise<T> {
    return this.#json(method, route, reader, body, askHqOnce);
  }

  async #json<T>(
    method: HqRequest["method"],
    { path, name }: Route,
    reader: Reader<T>,
    body?: unknown,
    ask = askHq,
  ): Promise<T> {
    const answer = await ask(this.#access, path, { method, body });
    if (!answer.ok) throw new DirectClientError(answer.status, await answerText(answer));
    return hqJson(answer, `${method} ${name}`, reader);
  }
}

function workerRefusal(body: string): SubagentActionResult {
  const refusal = parseJson(body);
  return isRecord(refusal)
    ? (refusal as SubagentActionResult)
    : { ok: false, reason: body.trim() || "worker action failed (409)" };
}

function subagentRefusal(body: string): SubagentActionResult {
  const refusal = parseJson(body);
  const reason = isRecord(refusal) && typeof refusal.error === "string" ? refusal.error : "";
  return {
    ok: false,
    reason: (reason || body).trim() || "the sub-agent refused this action (409)",
  };
}
