import type {
  AgentPatch,
  LessonBook,
  MemoryConfig,
  MemoryEntry,
  MemoryInput,
  SkillLesson,
  SkillRecord,
  SkillsConfig,
} from "../../../shared/agents.ts";
import type {
  MessagePage,
  SubagentActionResult,
  SubagentEntry,
} from "../../../shared/conversations.ts";
import type {
  BrowserInstall,
  BrowserProfile,
  BrowserStatus,
  HqHealth,
  MessageRoutingView,
} from "../../../shared/hq.ts";
import type {
  ConnectorConfig,
  ConnectorRecord,
  PluginInstallAnswer,
  PluginInstallRequest,
  PluginPatch,
  PluginRecord,
} from "../../../shared/integrations.ts";
import { parseJson } from "../../../shared/json.ts";
import type { ProviderKeyCheck, RuntimePlugins } from "../../../shared/models.ts";
import { isRecord } from "../../../shared/records.ts";
import { pathSegment } from "../../lib/path-segment.ts";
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

interface SpeechConfig {
  readonly config: { readonly stt: { readonly language?: string | null } };
}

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

  health = () => this.#json<HqHealth>("GET", "/health");

  info = () => this.#json("GET", "/info");

  shutdown = () => this.#json("POST", "/lifecycle/shutdown");

  getChannelHealth = () => this.#json("GET", "/channels/health");

  postChannelHealth = (entries: readonly object[]) =>
    this.#json("POST", "/channels/health", entries);

  updateAgentConfig = (agentId: string, patch: AgentPatch) =>
    this.#json("PATCH", `${agentPath(agentId)}/config`, patch);

  // Skills

  skills = (agentId: string) => this.#json<SkillRecord[]>("GET", `${agentPath(agentId)}/skills`);

  skill = (agentId: string, name: string) =>
    this.#json<SkillRecord>("GET", skillPath(agentId, name));

  createSkill = (agentId: string, name: string, description: string, content: string) =>
    this.#json<SkillRecord>("POST", `${agentPath(agentId)}/skills`, { name, description, content });

  updateSkillContent = (agentId: string, name: string, content: string) =>
    this.#json("PUT", skillPath(agentId, name), { content });

  installSkill = (agentId: string, source: string, name?: string) =>
    this.#json("POST", `${agentPath(agentId)}/skills/install`, { source, name });

  removeSkill = (agentId: string, name: string) => this.#json("DELETE", skillPath(agentId, name));

  skillsConfig = (agentId: string) =>
    this.#json<SkillsConfig>("GET", `${agentPath(agentId)}/skills/config`);

  updateSkillsConfig = (agentId: string, config: SkillsConfig) =>
    this.#json<SkillsConfig>("PATCH", `${agentPath(agentId)}/skills/config`, config);

  lessons = (agentId: string, skillName: string) =>
    this.#json<{ bullets: SkillLesson[] }>("GET", `${skillPath(agentId, skillName)}/lessons`);

  retireLesson = (agentId: string, skillName: string, lessonId: string) =>
    this.#json<LessonBook>(
      "DELETE",
      `${skillPath(agentId, skillName)}/lessons/${pathSegment(lessonId)}`,
    );

  // Memory

  memories = (agentId: string) => this.#json<MemoryEntry[]>("GET", `${agentPath(agentId)}/memory`);

  memory = (agentId: string, name: string) =>
    this.#json<MemoryEntry>("GET", memoryPath(agentId, name));

  putMemory = (agentId: string, name: string, input: MemoryInput) =>
    this.#json("PUT", memoryPath(agentId, name), input);

  removeMemory = (agentId: string, name: string) => this.#json("DELETE", memoryPath(agentId, name));

  memoryConfig = (agentId: string) =>
    this.#json<MemoryConfig>("GET", `${agentPath(agentId)}/memory/config`);

  updateMemoryConfig = (agentId: string, patch: Partial<MemoryConfig>) =>
    this.#json<MemoryConfig>("PATCH", `${agentPath(agentId)}/memory/config`, patch);

  // Voice input and message routing

  async sttLanguage(): Promise<string | null> {
    const { config } = await this.#json<SpeechConfig>("GET", "/speech/config");
    return config.stt.language ?? null;
  }

  async setSttLanguage(language: string | null): Promise<string | null> {
    const patch = { stt: { language } };
    const { config } = await this.#json<SpeechConfig>("PATCH", "/speech/config", patch);
    return config.stt.language ?? null;
  }

  messageRoutingConfig = () => this.#json<MessageRoutingView>("GET", "/message-routing/config");

  updateMessageRoutingConfig = (patch: { readonly mode: "auto" | "ask" }) =>
    this.#json<MessageRoutingView>("PATCH", "/message-routing/config", patch);

  // The browser that agents use

  /** A refresh starts a real browser to see whether it works. */
  browserStatus = (refresh: boolean) =>
    this.#json<BrowserStatus>("GET", `/browser/status${refresh ? "?refresh=1" : ""}`);

  async installBrowser(): Promise<BrowserInstall> {
    return (await this.#json<{ install: BrowserInstall }>("POST", "/browser/install")).install;
  }

  async browserProfiles(agentId: string): Promise<BrowserProfile[]> {
    const path = `${agentPath(agentId)}/browser/profiles`;
    return (await this.#json<{ profiles: BrowserProfile[] }>("GET", path)).profiles;
  }

  removeBrowserProfile = (agentId: string, name: string) =>
    this.#json("DELETE", `${agentPath(agentId)}/browser/profiles/${pathSegment(name)}`);

  // Keys of AI providers

  updateCredentials = (providerApiKeys: Readonly<Record<string, string>>) =>
    this.#json("POST", "/credentials", providerApiKeys);

  /** What the last check found; asks nobody. */
  providerKeyCheck = (provider: string, name: string) =>
    this.#json<ProviderKeyCheck>("GET", providerKeyCheckPath(provider, name));

  /** Lets the HQ ask the provider. */
  checkProviderKey = (provider: string, name: string) =>
    this.#json<ProviderKeyCheck>("POST", providerKeyCheckPath(provider, name));

  // Connectors

  mcpListServers = () => this.#json<ConnectorRecord[]>("GET", CONNECTORS);

  mcpGetServer = (name: string) => this.#json<ConnectorRecord>("GET", connectorPath(name));

  mcpAddServer = (config: ConnectorConfig) =>
    this.#json<ConnectorRecord>("POST", CONNECTORS, config);

  mcpRemoveServer = (name: string) => this.#json("DELETE", connectorPath(name));

  mcpReconnectServer = (name: string) =>
    this.#json<ConnectorRecord>("POST", `${connectorPath(name)}/reconnect`);

  mcpReauthorizeServer = (name: string) =>
    this.#json<ConnectorRecord>("POST", `${connectorPath(name)}/reauthorize`);

  mcpCancelAuthorization = (name: string) =>
    this.#json("POST", `${connectorPath(name)}/cancel-authorization`);

  mcpGetAllowlist = () => this.#json<string[]>("GET", "/runtime/mcp/allowlist");

  mcpSetAllowlist = (patterns: readonly string[]) =>
    this.#json("PUT", "/runtime/mcp/allowlist", patterns);

  // Plugins

  async pluginsList(): Promise<PluginRecord[]> {
    return (await this.#json<{ records: PluginRecord[] }>("GET", "/plugins")).records;
  }

  pluginSetState = (name: string, patch: PluginPatch) =>
    this.#json<PluginRecord>("PUT", `/plugins/${pathSegment(name)}`, patch);

  pluginInstall = ({ source, name }: PluginInstallRequest) =>
    this.#json<PluginInstallAnswer>("POST", "/plugins/install", {
      source,
      name: name || undefined,
    });

  pluginRemove = (name: string) => this.#json("DELETE", `/plugins/${pathSegment(name)}`);

  pluginReload = () => this.#json("POST", "/plugins/reload");

  runtimePlugins = () => this.#json<RuntimePlugins>("GET", "/runtime/plugins");

  // Sub-agents

  async listSubagents(conversationId: string): Promise<SubagentEntry[]> {
    const path = `/conversations/${pathSegment(conversationId)}/subagents`;
    return (await this.#json<{ subagents: SubagentEntry[] }>("GET", path)).subagents;
  }

  stopSubagent = (id: string) =>
    this.#action(`/subagents/${pathSegment(id)}/stop`, subagentRefusal);

  resumeSubagent = (id: string, message: string, requestId?: string) =>
    this.#action(`/subagents/${pathSegment(id)}/resume`, subagentRefusal, { message, requestId });

  conversationMessages(conversationId: string, before?: string): Promise<MessagePage> {
    const query = before ? `?${new URLSearchParams({ before })}` : "";
    return this.#json("GET", `/conversations/${pathSegment(conversationId)}/messages${query}`);
  }

  // Swarms

  async listSwarmRuns(agentId: string): Promise<unknown[]> {
    return (await this.#json<{ runs: unknown[] }>("GET", `${agentPath(agentId)}/swarm/runs`)).runs;
  }

  getSwarmRun = (agentId: string, runId: string) => this.#json("GET", swarmRunPath(agentId, runId));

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
      return await this.#json<SubagentActionResult>("POST", path, body);
    } catch (error) {
      if (!(error instanceof DirectClientError) || error.status !== 409) throw error;
      return refusal(error.body);
    }
  }

  async #json<T = unknown>(method: Method, path: string, body?: unknown): Promise<T> {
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
    return hqJson<T>(answer);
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
