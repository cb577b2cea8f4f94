import type {
  AgentPatch,
  MemoryConfig,
  MemoryInput,
  SkillsConfig,
} from "../../../shared/agents.ts";
import type {
  MessagePage,
  SubagentActionResult,
  SubagentEntry,
} from "../../../shared/conversations.ts";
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
import { hqFetch, hqJson } from "./hq-fetch.ts";
import { hqHeaders } from "./hq-headers.ts";

/** The HQ's words reach the user as they are. */
class DirectClientError extends Error {
  override readonly name = "DirectClientError";
  readonly status: number;
  readonly body: string;

  constructor(status: number, body: string) {
    super(`Management API error ${status}: ${body}`);
    this.status = status;
    this.body = body;
  }
}

/** What doesn't exist is an answer; a text that happens to hold "404" is not. */
export const nullIfMissing = <T>(read: Promise<T>): Promise<T | null> =>
  read.catch((error) => {
    if (error instanceof DirectClientError && error.status === 404) return null;
    throw error;
  });

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

/**
 * The client of what agents work with: skills, memory, browser, connectors, plugins and sub-agents.
 * A call lasts as long as the HQ takes, and every answer is JSON.
 */
export class ManagementClient {
  readonly #baseUrl: string;
  readonly #headers: Readonly<Record<string, string>>;

  constructor(baseUrl: string, token: string, extraHeaders: Readonly<Record<string, string>> = {}) {
    this.#baseUrl = baseUrl;
    this.#headers = hqHeaders(token, extraHeaders);
  }

  // The HQ itself

  health = () => this.#json("health", "GET", "/health", health);

  info = () => this.#json("info", "GET", "/info", anything);

  shutdown = () => this.#json("shutdown", "POST", "/lifecycle/shutdown", anything);

  getChannelHealth = () => this.#json("getChannelHealth", "GET", "/channels/health", anything);

  postChannelHealth = (entries: readonly object[]) =>
    this.#json("postChannelHealth", "POST", "/channels/health", anything, entries);

  updateAgentConfig = (agentId: string, patch: AgentPatch) =>
    this.#json("updateAgentConfig", "PATCH", `${agentPath(agentId)}/config`, anything, patch);

  // Skills

  skills = (agentId: string) =>
    this.#json("skills", "GET", `${agentPath(agentId)}/skills`, list(skill));

  skill = (agentId: string, name: string) =>
    this.#json("skill", "GET", skillPath(agentId, name), skill);

  createSkill = (agentId: string, name: string, description: string, content: string) =>
    this.#json("createSkill", "POST", `${agentPath(agentId)}/skills`, skill, {
      name,
      description,
      content,
    });

  updateSkillContent = (agentId: string, name: string, content: string) =>
    this.#json("updateSkillContent", "PUT", skillPath(agentId, name), anything, { content });

  installSkill = (agentId: string, source: string, name?: string) =>
    this.#json("installSkill", "POST", `${agentPath(agentId)}/skills/install`, anything, {
      source,
      name,
    });

  removeSkill = (agentId: string, name: string) =>
    this.#json("removeSkill", "DELETE", skillPath(agentId, name), anything);

  skillsConfig = (agentId: string) =>
    this.#json("skillsConfig", "GET", `${agentPath(agentId)}/skills/config`, skillsConfig);

  updateSkillsConfig = (agentId: string, config: SkillsConfig) =>
    this.#json(
      "updateSkillsConfig",
      "PATCH",
      `${agentPath(agentId)}/skills/config`,
      skillsConfig,
      config,
    );

  lessons = (agentId: string, skillName: string) =>
    this.#json("lessons", "GET", `${skillPath(agentId, skillName)}/lessons`, lessonBook);

  retireLesson = (agentId: string, skillName: string, lessonId: string) =>
    this.#json(
      "retireLesson",
      "DELETE",
      `${skillPath(agentId, skillName)}/lessons/${pathSegment(lessonId)}`,
      lessonBook,
    );

  // Memory

  memories = (agentId: string) =>
    this.#json("memories", "GET", `${agentPath(agentId)}/memory`, list(memory));

  memory = (agentId: string, name: string) =>
    this.#json("memory", "GET", memoryPath(agentId, name), memory);

  putMemory = (agentId: string, name: string, input: MemoryInput) =>
    this.#json("putMemory", "PUT", memoryPath(agentId, name), anything, input);

  removeMemory = (agentId: string, name: string) =>
    this.#json("removeMemory", "DELETE", memoryPath(agentId, name), anything);

  memoryConfig = (agentId: string) =>
    this.#json("memoryConfig", "GET", `${agentPath(agentId)}/memory/config`, memoryConfig);

  updateMemoryConfig = (agentId: string, patch: Partial<MemoryConfig>) =>
    this.#json(
      "updateMemoryConfig",
      "PATCH",
      `${agentPath(agentId)}/memory/config`,
      memoryConfig,
      patch,
    );

  // Voice input and message routing

  async sttLanguage(): Promise<string | null> {
    const { config } = await this.#json("sttLanguage", "GET", "/speech/config", speechConfig);
    return config.stt.language ?? null;
  }

  async setSttLanguage(language: string | null): Promise<string | null> {
    const patch = { stt: { language } };
    const { config } = await this.#json(
      "setSttLanguage",
      "PATCH",
      "/speech/config",
      speechConfig,
      patch,
    );
    return config.stt.language ?? null;
  }

  messageRoutingConfig = () =>
    this.#json("messageRoutingConfig", "GET", "/message-routing/config", messageRouting);

  updateMessageRoutingConfig = (patch: { readonly mode: "auto" | "ask" }) =>
    this.#json(
      "updateMessageRoutingConfig",
      "PATCH",
      "/message-routing/config",
      messageRouting,
      patch,
    );

  // The browser that agents use

  /** A refresh starts a real browser to see whether it works. */
  browserStatus = (refresh: boolean) =>
    this.#json(
      "browserStatus",
      "GET",
      `/browser/status${refresh ? "?refresh=1" : ""}`,
      browserStatus,
    );

  async installBrowser(): Promise<BrowserInstall> {
    return (await this.#json("installBrowser", "POST", "/browser/install", startedInstall)).install;
  }

  async browserProfiles(agentId: string): Promise<BrowserProfile[]> {
    const path = `${agentPath(agentId)}/browser/profiles`;
    return (await this.#json("browserProfiles", "GET", path, browserProfiles)).profiles;
  }

  removeBrowserProfile = (agentId: string, name: string) =>
    this.#json(
      "removeBrowserProfile",
      "DELETE",
      `${agentPath(agentId)}/browser/profiles/${pathSegment(name)}`,
      anything,
    );

  // Keys of AI providers

  updateCredentials = (providerApiKeys: Readonly<Record<string, string>>) =>
    this.#json("updateCredentials", "POST", "/credentials", anything, providerApiKeys);

  /** What the last check found; asks nobody. */
  providerKeyCheck = (provider: string, name: string) =>
    this.#json("providerKeyCheck", "GET", providerKeyCheckPath(provider, name), keyCheck);

  /** Lets the HQ ask the provider. */
  checkProviderKey = (provider: string, name: string) =>
    this.#json("checkProviderKey", "POST", providerKeyCheckPath(provider, name), keyCheck);

  // Connectors

  mcpListServers = () => this.#json("mcpListServers", "GET", CONNECTORS, list(connector));

  mcpGetServer = (name: string) =>
    this.#json("mcpGetServer", "GET", connectorPath(name), connector);

  mcpAddServer = (config: ConnectorConfig) =>
    this.#json("mcpAddServer", "POST", CONNECTORS, connector, config);

  mcpRemoveServer = (name: string) =>
    this.#json("mcpRemoveServer", "DELETE", connectorPath(name), anything);

  mcpReconnectServer = (name: string) =>
    this.#json("mcpReconnectServer", "POST", `${connectorPath(name)}/reconnect`, connector);

  mcpReauthorizeServer = (name: string) =>
    this.#json("mcpReauthorizeServer", "POST", `${connectorPath(name)}/reauthorize`, connector);

  mcpCancelAuthorization = (name: string) =>
    this.#json(
      "mcpCancelAuthorization",
      "POST",
      `${connectorPath(name)}/cancel-authorization`,
      anything,
    );

  mcpGetAllowlist = () =>
    this.#json("mcpGetAllowlist", "GET", "/runtime/mcp/allowlist", wholeList(text));

  mcpSetAllowlist = (patterns: readonly string[]) =>
    this.#json("mcpSetAllowlist", "PUT", "/runtime/mcp/allowlist", anything, patterns);

  // Plugins

  async pluginsList(): Promise<PluginRecord[]> {
    return (await this.#json("pluginsList", "GET", "/plugins", plugins)).records;
  }

  pluginSetState = (name: string, patch: PluginPatch) =>
    this.#json("pluginSetState", "PUT", `/plugins/${pathSegment(name)}`, plugin, patch);

  pluginInstall = ({ source, name }: PluginInstallRequest) =>
    this.#json("pluginInstall", "POST", "/plugins/install", pluginInstallAnswer, {
      source,
      name: name || undefined,
    });

  pluginRemove = (name: string) =>
    this.#json("pluginRemove", "DELETE", `/plugins/${pathSegment(name)}`, anything);

  pluginReload = () => this.#json("pluginReload", "POST", "/plugins/reload", anything);

  runtimePlugins = () => this.#json("runtimePlugins", "GET", "/runtime/plugins", runtimePlugins);

  // Sub-agents

  async listSubagents(conversationId: string): Promise<SubagentEntry[]> {
    const path = `/conversations/${pathSegment(conversationId)}/subagents`;
    return (await this.#json("listSubagents", "GET", path, subagents)).subagents;
  }

  stopSubagent = (id: string) =>
    this.#action(`/subagents/${pathSegment(id)}/stop`, subagentRefusal);

  resumeSubagent = (id: string, message: string, requestId?: string) =>
    this.#action(`/subagents/${pathSegment(id)}/resume`, subagentRefusal, { message, requestId });

  conversationMessages(conversationId: string, before?: string): Promise<MessagePage> {
    const query = before ? `?${new URLSearchParams({ before })}` : "";
    return this.#json(
      "conversationMessages",
      "GET",
      `/conversations/${pathSegment(conversationId)}/messages${query}`,
      messagePage,
    );
  }

  // Swarms

  async listSwarmRuns(agentId: string): Promise<unknown[]> {
    return (await this.#json("listSwarmRuns", "GET", `${agentPath(agentId)}/swarm/runs`, swarmRuns))
      .runs;
  }

  getSwarmRun = (agentId: string, runId: string) =>
    this.#json("getSwarmRun", "GET", swarmRunPath(agentId, runId), anything);

  cancelSwarmWorker = (agentId: string, runId: string, workerId: string) =>
    this.#action(`${workerPath(agentId, runId, workerId)}/cancel`, workerRefusal, {});

  sendSwarmWorker = (agentId: string, runId: string, workerId: string, message: string) =>
    this.#action(`${workerPath(agentId, runId, workerId)}/send`, workerRefusal, { message });

  // One request

  /** The HQ answers 409 when a sub-agent or worker can't do that now, which the user should read. */
  async #action(
    path: string,
    refusal: (body: string) => SubagentActionResult,
    body?: unknown,
  ): Promise<SubagentActionResult> {
    try {
      return await this.#json("subagentAction", "POST", path, subagentAction, body);
    } catch (error) {
      if (!(error instanceof DirectClientError) || error.status !== 409) throw error;
      return refusal(error.body);
    }
  }

  async #json<T>(
    label: string,
    method: Method,
    path: string,
    reader: Reader<T>,
    body?: unknown,
  ): Promise<T> {
    const answer = await hqFetch(this.#baseUrl + path, {
      method,
      ...(body === undefined
        ? { headers: this.#headers }
        : {
            headers: { ...this.#headers, "Content-Type": "application/json" },
            body: JSON.stringify(body),
          }),
    });
    if (!answer.ok) throw new DirectClientError(answer.status, await answer.text());
    return hqJson(answer, label, reader);
  }
}

const CONNECTORS = "/runtime/mcp/servers";
const connectorPath = (name: string) => `${CONNECTORS}/${pathSegment(name)}`;
const agentPath = (agentId: string) => `/agents/${pathSegment(agentId)}`;
const skillPath = (agentId: string, name: string) =>
  `${agentPath(agentId)}/skills/${pathSegment(name)}`;
const memoryPath = (agentId: string, name: string) =>
  `${agentPath(agentId)}/memory/${pathSegment(name)}`;
const providerKeyCheckPath = (provider: string, name: string) =>
  `/credentials/provider/${pathSegment(provider)}/${pathSegment(name)}/check`;
const swarmRunPath = (agentId: string, runId: string) =>
  `${agentPath(agentId)}/swarm/runs/${pathSegment(runId)}`;
const workerPath = (agentId: string, runId: string, workerId: string) =>
  `${swarmRunPath(agentId, runId)}/workers/${pathSegment(workerId)}`;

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
