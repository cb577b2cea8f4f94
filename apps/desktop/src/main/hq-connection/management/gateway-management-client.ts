import { phoneApprovals, phoneOffer } from "../../../shared/account.ts";
import { type AgentCreateRequest, type AgentPatch, agent } from "../../../shared/agents.ts";
import {
  bootstrap,
  conversation,
  conversationPage,
  conversationTitle,
  type MobileEffort,
  messagePage,
} from "../../../shared/conversations.ts";
import { type HqHealth, health, identity, runtimeStatus } from "../../../shared/hq.ts";
import {
  type ChannelConfig,
  type ChannelPatch,
  channel,
  connector,
  named,
} from "../../../shared/integrations.ts";
import { modelCatalog, modelsDebug, type ProviderOAuthCredential } from "../../../shared/models.ts";
import { parseProviderSecretKey } from "../../../shared/provider-credentials.ts";
import { anything, list, text } from "../../../shared/reader.ts";
import {
  type AutonomyPatch,
  autonomy,
  type GoalCommand,
  type GoalSnapshot,
  goalCommandResult,
  goalSnapshot,
  goals,
  needsYou,
  type RoutinePatch,
  type RoutineRequest,
  routine,
  routineRun,
  routines,
  type ThreadAction,
  thread,
  threadDetail,
  threadPage,
} from "../../../shared/work.ts";
import { pathSegment } from "../../lib/path-segment.ts";
import {
  acceptUnread,
  askAgainIfLost,
  hqFetch,
  hqJson,
  type ManagementAccess,
  sendable,
} from "./hq-fetch.ts";
import { decoded } from "./hq-requests.ts";
import { ManagementClient } from "./management-client.ts";
import { gatewayHttpError, goalCommandError } from "./management-errors.ts";

/** How long a frozen HQ may hold up a start, a health check or a picker. */
const HOT_PATH = { timeoutMs: 2000 };
/** For calls that can wait: a healthy HQ takes seconds on a busy computer or over a mobile network. */
export const PATIENTLY = { timeoutMs: 10_000 };

/** After this the conversations of a frozen HQ are shown from the cache. */
const CONVERSATION_READ_TIMEOUT_MS = 5000;

const TITLE_TIMEOUT_MS = 30_000;

export interface ConversationListParams {
  readonly agentId?: string;
  readonly limit?: number;
  readonly cursor?: string;
}

/** The typed client of one HQ's management interface. */
export class GatewayManagementClient extends ManagementClient {
  withHeaders(extra: ManagementAccess["headers"]): GatewayManagementClient {
    const { managementToken, headers, assertHqThere } = this.access;
    return new GatewayManagementClient(
      this.baseUrl,
      managementToken,
      { ...headers, ...extra },
      assertHqThere,
      this.leastPatienceMs,
    );
  }

  // Health, runtime and identity

  /** Without the bearer: this must work before anyone knows whose HQ answers. */
  async health({ timeoutMs } = HOT_PATH): Promise<HqHealth> {
    const request = { headers: sendable(this.access.headers), signal: this.limit(timeoutMs) };
    const answer = await askAgainIfLost(() => hqFetch(`${this.baseUrl}/health`, request));
    return decoded(answer, "health", health);
  }

  info = () => this.json("info", "GET", "/info", anything);

  runtimeStatus = () =>
    this.json("runtimeStatus", "GET", "/runtime/status", runtimeStatus, HOT_PATH);

  getIdentity = (limit = HOT_PATH) => this.json("getIdentity", "GET", "/identity", identity, limit);
  getRelayIdentity = () => this.getIdentity();

  /** Only the HQs of earlier releases have one. */
  async hasLegacyLanListener(): Promise<boolean> {
    const answer = await this.send("GET", "/lan-tls", HOT_PATH);
    if (!answer.ok && answer.status !== 404) {
      throw await gatewayHttpError(answer, "hasLegacyLanListener");
    }
    await acceptUnread(answer);
    return answer.ok;
  }

  // Agents

  createAgent = (config: AgentCreateRequest) =>
    this.json("createAgent", "POST", "/agents", agent, { body: config });

  listAgents = () => this.json("listAgents", "GET", "/agents", list(agent, "id"), HOT_PATH);

  /** Fails unless the HQ takes the bearer, whatever its agents look like. */
  proveBearer = () => this.done("listAgents", "GET", "/agents", HOT_PATH);

  getAgent = (id: string) => this.json("getAgent", "GET", `/agents/${pathSegment(id)}`, agent);

  updateAgent = (id: string, patch: AgentPatch) =>
    this.json("updateAgent", "PUT", `/agents/${pathSegment(id)}`, agent, { body: patch });

  removeAgent = (id: string) => this.done("removeAgent", "DELETE", `/agents/${pathSegment(id)}`);

  disableAgent = (id: string) =>
    this.done("disableAgent", "POST", `/agents/${pathSegment(id)}/disable`);

  enableAgent = (id: string) =>
    this.done("enableAgent", "POST", `/agents/${pathSegment(id)}/enable`);

  // Messaging channels

  registerChannel = (config: Omit<ChannelConfig, "token">) =>
    this.done("registerChannel", "POST", "/channels", { body: config });

  listChannels = () => this.json("listChannels", "GET", "/channels", list(channel, "name"));

  /** The names of all channels, also of those that can't be shown. */
  channelNames = async (): Promise<string[]> =>
    (await this.json("channelNames", "GET", "/channels", named)).map(({ name }) => name);

  getChannel = (name: string) =>
    this.json("getChannel", "GET", `/channels/${pathSegment(name)}`, channel);

  updateChannel = (name: string, patch: ChannelPatch) =>
    this.done("updateChannel", "PUT", `/channels/${pathSegment(name)}`, { body: patch });

  removeChannel = (name: string) =>
    this.done("removeChannel", "DELETE", `/channels/${pathSegment(name)}`);

  // Credentials: written, listed by name and removed, never read

  setCredential(key: string, value: string): Promise<void> {
    const provider = providerKeyPath(key);
    return provider
      ? this.done("setCredential", "PUT", provider, { body: { value }, secrets: [value] })
      : this.done("setCredential", "POST", "/credentials", {
          body: { key, value },
          secrets: [value],
        });
  }

  setProviderOAuthCredential = (credential: ProviderOAuthCredential) =>
    this.done("setProviderOAuthCredential", "POST", "/credentials/provider-oauth", {
      body: credential,
      secrets: [credential.access, credential.refresh],
    });

  listCredentials = () => this.json("listCredentials", "GET", "/credentials", list(text));

  removeCredential = (key: string) =>
    this.done(
      "removeCredential",
      "DELETE",
      providerKeyPath(key) ?? `/credentials/${pathSegment(key)}`,
    );

  // The runtime's catalogue

  listMcpServers = () =>
    this.json("listMcpServers", "GET", "/runtime/mcp/servers", list(connector, "name"), HOT_PATH);

  // Work that agents do on their own: null where this HQ doesn't have it

  listNeedsYou = () => this.jsonOrNull("listNeedsYou", "/needs-you", needsYou);

  getAutonomy = (agentId: string) =>
    this.jsonOrNull("getAutonomy", agentPath(agentId, "autonomy"), autonomy);

  patchAutonomy = (agentId: string, patch: AutonomyPatch) =>
    this.json("patchAutonomy", "PATCH", agentPath(agentId, "autonomy"), autonomy, {
      body: patch,
    });

  listThreads = (agentId: string, cursor?: string) =>
    this.jsonOrNull("listThreads", agentPath(agentId, "threads") + query({ cursor }), threadPage);

  getThread = (threadId: string) =>
    this.jsonOrNull("getThread", `/threads/${pathSegment(threadId)}`, threadDetail);

  threadAction = (threadId: string, action: ThreadAction) =>
    this.json(
      `threadAction:${action}`,
      "POST",
      `/threads/${pathSegment(threadId)}/${action}`,
      thread,
    );

  getGoal = (conversationId: string) =>
    this.jsonOrNull("getGoal", conversationPath(conversationId, "/goal"), goalSnapshot);

  async goalCommand(
    conversationId: string,
    command: GoalCommand,
  ): Promise<{ snapshot: GoalSnapshot }> {
    const path = conversationPath(conversationId, "/goal/commands");
    const answer = await this.send("POST", path, { body: command });
    if (!answer.ok) throw await goalCommandError(answer);
    return hqJson(answer, "goalCommand", goalCommandResult);
  }

  listGoals = (agentId: string) => this.jsonOrNull("listGoals", agentPath(agentId, "goals"), goals);

  listRoutines = (agentId: string) =>
    this.jsonOrNull("listRoutines", agentPath(agentId, "routines"), routines);

  createRoutine = (agentId: string, request: RoutineRequest) =>
    this.json("createRoutine", "POST", agentPath(agentId, "routines"), routine, {
      body: request,
    });

  patchRoutine = (routineId: string, patch: RoutinePatch) =>
    this.json("patchRoutine", "PATCH", `/routines/${pathSegment(routineId)}`, routine, {
      body: patch,
    });

  deleteRoutine = (routineId: string) =>
    this.done("deleteRoutine", "DELETE", `/routines/${pathSegment(routineId)}`);

  runRoutine = (routineId: string) =>
    this.json("runRoutine", "POST", `/routines/${pathSegment(routineId)}/run`, routineRun);

  // Phones: null where the HQ can't offer it

  createPhoneOffer = () =>
    this.jsonOrNull("createPhoneOffer", "/phone-offers", phoneOffer, [404, 503], {
      method: "POST",
    });

  cancelPhoneOffer = (offerId: string) =>
    this.done("cancelPhoneOffer", "DELETE", `/phone-offers/${pathSegment(offerId)}`);

  listPhoneApprovals = () =>
    this.jsonOrNull("listPhoneApprovals", "/phone-approvals", phoneApprovals, [404, 503]);

  async decidePhoneApproval(
    approvalId: string,
    decision: "allow" | "deny",
  ): Promise<"done" | "expired" | "stopped"> {
    const answer = await this.send("POST", `/phone-approvals/${pathSegment(approvalId)}`, {
      body: { decision },
    });
    if (!answer.ok && answer.status !== 404 && answer.status !== 409) {
      throw await gatewayHttpError(answer, "decidePhoneApproval");
    }
    await acceptUnread(answer);
    return answer.ok ? "done" : answer.status === 404 ? "expired" : "stopped";
  }

  // Conversations

  listConversations = (params: ConversationListParams = {}) =>
    this.json(
      "listConversations",
      "GET",
      `/conversations${query({ ...params })}`,
      conversationPage,
      { timeoutMs: CONVERSATION_READ_TIMEOUT_MS },
    );

  createConversation = (agentId: string, requestId: string, metadata: object = {}) =>
    this.json("createConversation", "POST", "/conversations", conversation, {
      body: { agentId, requestId, ...metadata },
    });

  /** What to call a conversation that begins with this text. */
  conversationTitle = (agentId: string, text: string) =>
    this.json(
      "conversationTitle",
      "POST",
      agentPath(agentId, "conversation-title"),
      conversationTitle,
      { body: { text }, timeoutMs: TITLE_TIMEOUT_MS },
    );

  getConversation = (id: string) =>
    this.json("getConversation", "GET", conversationPath(id), conversation, {
      timeoutMs: CONVERSATION_READ_TIMEOUT_MS,
    });

  patchConversation = (
    id: string,
    revision: number,
    patch: { title: string } | { effort: MobileEffort | null },
  ) =>
    this.json("patchConversation", "PATCH", conversationPath(id), conversation, {
      headers: ifMatch(revision),
      body: patch,
    });

  deleteConversation = (id: string, revision: number) =>
    this.done("deleteConversation", "DELETE", conversationPath(id), {
      headers: ifMatch(revision),
    });

  archiveConversation = (id: string) =>
    this.json("archiveConversation", "POST", conversationPath(id, "/archive"), conversation);

  restoreConversation = (id: string) =>
    this.json("restoreConversation", "POST", conversationPath(id, "/restore"), conversation);

  getConversationBootstrap = (id: string) =>
    this.json("getConversationBootstrap", "GET", conversationPath(id, "/bootstrap"), bootstrap);

  getConversationMessages = (id: string, params: { limit?: number; before?: string } = {}) =>
    this.json(
      "getConversationMessages",
      "GET",
      conversationPath(id, "/messages") + query(params),
      messagePage,
    );

  // Models

  listModels = () => this.json("listModels", "GET", "/models", modelCatalog, HOT_PATH);

  refreshModels = () => this.json("refreshModels", "POST", "/models/refresh", modelCatalog);

  debugModels = () => this.json("debugModels", "GET", "/models?debug=true", modelsDebug, HOT_PATH);
}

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
