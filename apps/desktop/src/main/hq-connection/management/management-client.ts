import type { PhoneApprovalList, PhoneOffer } from "../../../shared/account.ts";
import type { AgentCreateRequest, AgentPatch, AgentRecord } from "../../../shared/agents.ts";
import type {
  ConversationBootstrap,
  HqConversationSummary,
  MessagePage,
  MobileEffort,
} from "../../../shared/conversations.ts";
import type { HqHealth, HqIdentity, RuntimeStatus } from "../../../shared/hq.ts";
import type {
  ChannelConfig,
  ChannelPatch,
  ChannelRecord,
  ConnectorRecord,
} from "../../../shared/integrations.ts";
import type {
  ModelCatalog,
  ModelsDebugSnapshot,
  ProviderOAuthCredential,
  RuntimePlugins,
} from "../../../shared/models.ts";
import { parseProviderSecretKey } from "../../../shared/provider-credentials.ts";
import type {
  AutonomyPatch,
  AutonomyStatus,
  GoalCommand,
  GoalRecord,
  GoalSnapshot,
  NeedsYouItem,
  RoutinePatch,
  RoutineRecord,
  RoutineRequest,
  RoutineRun,
  ThreadAction,
  ThreadDetail,
  ThreadPage,
  ThreadRecord,
} from "../../../shared/work.ts";
import { pathSegment } from "../../lib/path-segment.ts";
import { hqFetch, hqJson } from "./hq-fetch.ts";
import { hqHeaders, sendable } from "./hq-headers.ts";
import { gatewayHttpError, goalCommandError } from "./management-errors.ts";

/** How long a frozen HQ may hold up a start, a health check or a picker. */
const HOT_PATH_TIMEOUT_MS = 2000;

/** After this the conversations of a frozen HQ are shown from the cache. */
const CONVERSATION_READ_TIMEOUT_MS = 5000;

export interface ConversationPage {
  readonly items: readonly HqConversationSummary[];
  readonly nextCursor: string | null;
}

export interface ConversationListParams {
  readonly agentId?: string;
  readonly limit?: number;
  readonly cursor?: string;
}

type Method = "GET" | "POST" | "PUT" | "PATCH" | "DELETE";

interface RequestOptions {
  readonly body?: unknown;
  readonly headers?: Readonly<Record<string, string>>;
  readonly timeoutMs?: number;
}

/** The typed client of one HQ's management interface. */
export class GatewayManagementClient {
  readonly baseUrl: string;
  readonly #token: string;
  readonly #extraHeaders: Readonly<Record<string, string>>;
  readonly #leastPatienceMs: number;

  /** `leastPatienceMs` is for a slow way to the HQ: no time limit is shorter. */
  constructor(
    baseUrl: string,
    token: string,
    extraHeaders: Readonly<Record<string, string>> = {},
    leastPatienceMs = 0,
  ) {
    this.baseUrl = baseUrl;
    this.#token = token;
    this.#extraHeaders = extraHeaders;
    this.#leastPatienceMs = leastPatienceMs;
  }

  withHeaders(extra: Readonly<Record<string, string>>): GatewayManagementClient {
    const headers = { ...this.#extraHeaders, ...extra };
    return new GatewayManagementClient(this.baseUrl, this.#token, headers, this.#leastPatienceMs);
  }

  // Health, runtime and identity

  /** Without the bearer: this must work before anyone knows whose HQ answers. */
  async health(): Promise<HqHealth> {
    const answer = await hqFetch(`${this.baseUrl}/health`, {
      headers: sendable(this.#extraHeaders),
      signal: this.#limit(HOT_PATH_TIMEOUT_MS),
    });
    return decoded(answer, "health");
  }

  info = () => this.#json<unknown>("info", "GET", "/info");

  runtimeStatus = () =>
    this.#json<RuntimeStatus>("runtimeStatus", "GET", "/runtime/status", {
      timeoutMs: HOT_PATH_TIMEOUT_MS,
    });

  getIdentity = () =>
    this.#json<HqIdentity>("getIdentity", "GET", "/identity", { timeoutMs: HOT_PATH_TIMEOUT_MS });

  async getRelayIdentity(): Promise<{ publicKey: string }> {
    const { publicKey } = await this.#json<HqIdentity>("getRelayIdentity", "GET", "/identity", {
      timeoutMs: HOT_PATH_TIMEOUT_MS,
    });
    return { publicKey };
  }

  /** Only the HQs of earlier releases have one. */
  async hasLegacyLanListener(): Promise<boolean> {
    const answer = await this.#send("GET", "/lan-tls", { timeoutMs: HOT_PATH_TIMEOUT_MS });
    if (!answer.ok && answer.status !== 404) {
      throw await gatewayHttpError(answer, "hasLegacyLanListener");
    }
    await discard(answer);
    return answer.ok;
  }

  // Agents

  createAgent = (config: AgentCreateRequest) =>
    this.#json<AgentRecord>("createAgent", "POST", "/agents", { body: config });

  listAgents = () =>
    this.#json<AgentRecord[]>("listAgents", "GET", "/agents", { timeoutMs: HOT_PATH_TIMEOUT_MS });

  getAgent = (id: string) =>
    this.#json<AgentRecord>("getAgent", "GET", `/agents/${pathSegment(id)}`);

  updateAgent = (id: string, patch: AgentPatch) =>
    this.#json<AgentRecord>("updateAgent", "PUT", `/agents/${pathSegment(id)}`, { body: patch });

  removeAgent = (id: string) => this.#done("removeAgent", "DELETE", `/agents/${pathSegment(id)}`);

  disableAgent = (id: string) =>
    this.#done("disableAgent", "POST", `/agents/${pathSegment(id)}/disable`);

  enableAgent = (id: string) =>
    this.#done("enableAgent", "POST", `/agents/${pathSegment(id)}/enable`);

  // Messaging channels

  registerChannel = (config: Omit<ChannelConfig, "token">) =>
    this.#done("registerChannel", "POST", "/channels", { body: config });

  listChannels = () => this.#json<ChannelRecord[]>("listChannels", "GET", "/channels");

  getChannel = (name: string) =>
    this.#json<ChannelRecord>("getChannel", "GET", `/channels/${pathSegment(name)}`);

  updateChannel = (name: string, patch: ChannelPatch) =>
    this.#done("updateChannel", "PUT", `/channels/${pathSegment(name)}`, { body: patch });

  removeChannel = (name: string) =>
    this.#done("removeChannel", "DELETE", `/channels/${pathSegment(name)}`);

  // Credentials: written, listed by name and removed, never read

  setCredential(key: string, value: string): Promise<void> {
    const provider = providerKeyPath(key);
    return provider
      ? this.#done("setCredential", "PUT", provider, { body: { value } })
      : this.#done("setCredential", "POST", "/credentials", { body: { key, value } });
  }

  setProviderOAuthCredential = (credential: ProviderOAuthCredential) =>
    this.#done("setProviderOAuthCredential", "POST", "/credentials/provider-oauth", {
      body: credential,
    });

  listCredentials = () => this.#json<string[]>("listCredentials", "GET", "/credentials");

  removeCredential = (key: string) =>
    this.#done(
      "removeCredential",
      "DELETE",
      providerKeyPath(key) ?? `/credentials/${pathSegment(key)}`,
    );

  // The runtime's catalogue

  listMcpServers = () =>
    this.#json<ConnectorRecord[]>("listMcpServers", "GET", "/runtime/mcp/servers", {
      timeoutMs: HOT_PATH_TIMEOUT_MS,
    });

  runtimePlugins = () => this.#json<RuntimePlugins>("runtimePlugins", "GET", "/runtime/plugins");

  // Work that agents do on their own: null where this HQ doesn't have it

  listNeedsYou = () =>
    this.#jsonUnless<{ items: NeedsYouItem[] }>([404], "listNeedsYou", "GET", "/needs-you");

  getAutonomy = (agentId: string) =>
    this.#jsonUnless<AutonomyStatus>([404], "getAutonomy", "GET", agentPath(agentId, "autonomy"));

  patchAutonomy = (agentId: string, patch: AutonomyPatch) =>
    this.#json<AutonomyStatus>("patchAutonomy", "PATCH", agentPath(agentId, "autonomy"), {
      body: patch,
    });

  listThreads = (agentId: string, cursor?: string) =>
    this.#jsonUnless<ThreadPage>(
      [404],
      "listThreads",
      "GET",
      agentPath(agentId, "threads") + query({ cursor }),
    );

  getThread = (threadId: string) =>
    this.#jsonUnless<ThreadDetail>([404], "getThread", "GET", `/threads/${pathSegment(threadId)}`);

  threadAction = (threadId: string, action: ThreadAction) =>
    this.#json<ThreadRecord>(
      `threadAction:${action}`,
      "POST",
      `/threads/${pathSegment(threadId)}/${action}`,
    );

  getGoal = (conversationId: string) =>
    this.#jsonUnless<GoalSnapshot>(
      [404],
      "getGoal",
      "GET",
      conversationPath(conversationId, "/goal"),
    );

  async goalCommand(
    conversationId: string,
    command: GoalCommand,
  ): Promise<{ snapshot: GoalSnapshot }> {
    const path = conversationPath(conversationId, "/goal/commands");
    const answer = await this.#send("POST", path, { body: command });
    if (!answer.ok) throw await goalCommandError(answer);
    return hqJson<{ snapshot: GoalSnapshot }>(answer);
  }

  listGoals = (agentId: string) =>
    this.#jsonUnless<{ items: GoalRecord[] }>(
      [404],
      "listGoals",
      "GET",
      agentPath(agentId, "goals"),
    );

  listRoutines = (agentId: string) =>
    this.#jsonUnless<{ items: RoutineRecord[] }>(
      [404],
      "listRoutines",
      "GET",
      agentPath(agentId, "routines"),
    );

  createRoutine = (agentId: string, request: RoutineRequest) =>
    this.#json<RoutineRecord>("createRoutine", "POST", agentPath(agentId, "routines"), {
      body: request,
    });

  patchRoutine = (routineId: string, patch: RoutinePatch) =>
    this.#json<RoutineRecord>("patchRoutine", "PATCH", `/routines/${pathSegment(routineId)}`, {
      body: patch,
    });

  deleteRoutine = (routineId: string) =>
    this.#done("deleteRoutine", "DELETE", `/routines/${pathSegment(routineId)}`);

  runRoutine = (routineId: string) =>
    this.#json<RoutineRun>("runRoutine", "POST", `/routines/${pathSegment(routineId)}/run`);

  // Phones: null where the HQ can't offer it

  createPhoneOffer = () =>
    this.#jsonUnless<PhoneOffer>([503, 404], "createPhoneOffer", "POST", "/phone-offers");

  cancelPhoneOffer = (offerId: string) =>
    this.#done("cancelPhoneOffer", "DELETE", `/phone-offers/${pathSegment(offerId)}`);

  listPhoneApprovals = () =>
    this.#jsonUnless<PhoneApprovalList>(
      [503, 404],
      "listPhoneApprovals",
      "GET",
      "/phone-approvals",
    );

  async decidePhoneApproval(
    approvalId: string,
    decision: "allow" | "deny",
  ): Promise<"done" | "expired" | "stopped"> {
    const answer = await this.#send("POST", `/phone-approvals/${pathSegment(approvalId)}`, {
      body: { decision },
    });
    if (!answer.ok && answer.status !== 404 && answer.status !== 409) {
      throw await gatewayHttpError(answer, "decidePhoneApproval");
    }
    await discard(answer);
    return answer.ok ? "done" : answer.status === 404 ? "expired" : "stopped";
  }

  // Conversations

  listConversations = (params: ConversationListParams = {}) =>
    this.#json<ConversationPage>(
      "listConversations",
      "GET",
      `/conversations${query({
        agentId: params.agentId,
        limit: params.limit,
        cursor: params.cursor,
      })}`,
      { timeoutMs: CONVERSATION_READ_TIMEOUT_MS },
    );

  createConversation = (agentId: string, requestId: string, metadata: object = {}) =>
    this.#json<HqConversationSummary>("createConversation", "POST", "/conversations", {
      body: { agentId, requestId, ...metadata },
    });

  getConversation = (id: string) =>
    this.#json<HqConversationSummary>("getConversation", "GET", conversationPath(id), {
      timeoutMs: CONVERSATION_READ_TIMEOUT_MS,
    });

  patchConversation = (
    id: string,
    revision: number,
    patch: { title: string } | { effort: MobileEffort | null },
  ) =>
    this.#json<HqConversationSummary>("patchConversation", "PATCH", conversationPath(id), {
      headers: ifMatch(revision),
      body: patch,
    });

  deleteConversation = (id: string, revision: number) =>
    this.#json<unknown>("deleteConversation", "DELETE", conversationPath(id), {
      headers: ifMatch(revision),
    });

  archiveConversation = (id: string) =>
    this.#json<HqConversationSummary>(
      "archiveConversation",
      "POST",
      conversationPath(id, "/archive"),
    );

  restoreConversation = (id: string) =>
    this.#json<HqConversationSummary>(
      "restoreConversation",
      "POST",
      conversationPath(id, "/restore"),
    );

  getConversationBootstrap = (id: string) =>
    this.#json<ConversationBootstrap<HqConversationSummary>>(
      "getConversationBootstrap",
      "GET",
      conversationPath(id, "/bootstrap"),
    );

  getConversationMessages = (id: string, params: { limit?: number; before?: string } = {}) =>
    this.#json<MessagePage>(
      "getConversationMessages",
      "GET",
      conversationPath(id, "/messages") + query({ limit: params.limit, before: params.before }),
    );

  // Models

  listModels = () =>
    this.#json<ModelCatalog>("listModels", "GET", "/models", { timeoutMs: HOT_PATH_TIMEOUT_MS });

  refreshModels = () => this.#json<ModelCatalog>("refreshModels", "POST", "/models/refresh");

  debugModels = () =>
    this.#json<ModelsDebugSnapshot>("debugModels", "GET", "/models?debug=true", {
      timeoutMs: HOT_PATH_TIMEOUT_MS,
    });

  // One request

  #send(method: Method, path: string, options: RequestOptions = {}): Promise<Response> {
    return hqFetch(`${this.baseUrl}${path}`, {
      method,
      headers: {
        ...hqHeaders(this.#token, this.#extraHeaders),
        "Content-Type": "application/json",
        ...options.headers,
      },
      ...(options.body === undefined ? {} : { body: JSON.stringify(options.body) }),
      ...(options.timeoutMs ? { signal: this.#limit(options.timeoutMs) } : {}),
    });
  }

  #limit(timeoutMs: number): AbortSignal {
    return AbortSignal.timeout(Math.max(timeoutMs, this.#leastPatienceMs));
  }

  async #json<T>(label: string, method: Method, path: string, options?: RequestOptions) {
    return decoded<T>(await this.#send(method, path, options), label);
  }

  async #jsonUnless<T>(
    absent: readonly number[],
    label: string,
    method: Method,
    path: string,
  ): Promise<T | null> {
    const answer = await this.#send(method, path);
    if (!absent.includes(answer.status)) return decoded<T>(answer, label);
    await discard(answer);
    return null;
  }

  async #done(
    label: string,
    method: Method,
    path: string,
    options?: RequestOptions,
  ): Promise<void> {
    const answer = await this.#send(method, path, options);
    if (!answer.ok) throw await gatewayHttpError(answer, label);
    await discard(answer);
  }
}

async function decoded<T>(answer: Response, label: string): Promise<T> {
  if (!answer.ok) throw await gatewayHttpError(answer, label);
  return hqJson<T>(answer);
}

/** A body that nobody reads keeps its connection busy. */
const discard = (answer: Response) => answer.body?.cancel().catch(() => undefined);

const agentPath = (agentId: string, rest: string) => `/agents/${pathSegment(agentId)}/${rest}`;

const conversationPath = (id: string, rest = "") => `/conversations/${pathSegment(id)}${rest}`;

const ifMatch = (revision: number) => ({ "If-Match": `"${revision}"` });

function query(values: Readonly<Record<string, string | number | undefined>>): string {
  const given = new URLSearchParams();
  for (const [key, value] of Object.entries(values)) {
    if (value !== undefined && value !== "") given.append(key, String(value));
  }
  return given.size > 0 ? `?${given}` : "";
}

/** "<provider>-api-key:<name>" has a route of its own. */
function providerKeyPath(key: string): string | undefined {
  const name = parseProviderSecretKey(key);
  return name
    ? `/credentials/provider/${pathSegment(name.provider)}/${pathSegment(name.keyName)}`
    : undefined;
}
