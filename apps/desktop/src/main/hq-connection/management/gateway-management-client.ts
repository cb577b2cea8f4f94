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
import { list, text } from "../../../shared/reader.ts";
import {
  type AutonomyPatch,
  autonomy,
  type GoalCommand,
  type GoalCommandAnswer,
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
import {
  acceptUnread,
  askAgainIfLost,
  hqFetch,
  hqJson,
  type ManagementAccess,
  sendable,
} from "./hq-fetch.ts";
import { DELETE, decoded, GET, PATCH, POST, PUT } from "./hq-requests.ts";
import { ManagementClient } from "./management-client.ts";
import { gatewayHttpError, goalRefusal } from "./management-errors.ts";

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
    const { managementBaseUrl, managementToken, headers } = this.access;
    const more = { ...this.access, headers: { ...headers, ...extra } };
    return new GatewayManagementClient(managementBaseUrl, managementToken, more);
  }

  // Health, runtime and identity

  /** Without the bearer: this must work before anyone knows whose HQ answers. */
  async health({ timeoutMs } = HOT_PATH): Promise<HqHealth> {
    const { managementBaseUrl, headers } = this.access;
    const request = { headers: sendable(headers), signal: this.limit(timeoutMs) };
    const answer = await askAgainIfLost(() => hqFetch(`${managementBaseUrl}/health`, request));
    return decoded(answer, "health", health);
  }

  runtimeStatus = () => this.json(GET`/runtime/status`, runtimeStatus, HOT_PATH);

  /** It agrees, and ends a little later. */
  shutDown = () => this.done(POST`/lifecycle/shutdown`, HOT_PATH);

  getIdentity = (limit = HOT_PATH) => this.json(GET`/identity`, identity, limit);

  // Agents

  createAgent = (config: AgentCreateRequest) => this.json(POST`/agents`, agent, { body: config });

  listAgents = () => this.json(GET`/agents`, list(agent, "id"), HOT_PATH);

  /** Fails unless the HQ takes the bearer, whatever its agents look like. */
  proveBearer = () => this.done(GET`/agents`, HOT_PATH);

  getAgent = (id: string) => this.json(GET`/agents/${id}`, agent);

  updateAgent = (id: string, patch: AgentPatch) =>
    this.json(PUT`/agents/${id}`, agent, { body: patch });

  removeAgent = (id: string) => this.done(DELETE`/agents/${id}`);

  disableAgent = (id: string) => this.done(POST`/agents/${id}/disable`);

  enableAgent = (id: string) => this.done(POST`/agents/${id}/enable`);

  // Messaging channels

  registerChannel = (config: Omit<ChannelConfig, "token">) =>
    this.done(POST`/channels`, { body: config });

  listChannels = () => this.json(GET`/channels`, list(channel, "name"));

  /** The names of all channels, also of those that can't be shown. */
  channelNames = async (): Promise<string[]> =>
    (await this.json(GET`/channels`, named)).map(({ name }) => name);

  getChannel = (name: string) => this.json(GET`/channels/${name}`, channel);

  updateChannel = (name: string, patch: ChannelPatch) =>
    this.done(PUT`/channels/${name}`, { body: patch });

  removeChannel = (name: string) => this.done(DELETE`/channels/${name}`);

  // Credentials: written, listed by name and removed, never read

  setCredential(key: string, value: string): Promise<void> {
    const name = parseProviderSecretKey(key);
    const secrets = [value];
    return name
      ? this.done(PUT`/credentials/provider/${name.provider}/${name.keyName}`, {
          body: { value },
          secrets,
        })
      : this.done(POST`/credentials`, { body: { key, value }, secrets });
  }

  setProviderOAuthCredential = (credential: ProviderOAuthCredential) =>
    this.done(POST`/credentials/provider-oauth`, {
      body: credential,
      secrets: [credential.access, credential.refresh],
    });

  listCredentials = () => this.json(GET`/credentials`, list(text));

  removeCredential(key: string): Promise<void> {
    const name = parseProviderSecretKey(key);
    return this.done(
      name
        ? DELETE`/credentials/provider/${name.provider}/${name.keyName}`
        : DELETE`/credentials/${key}`,
    );
  }

  // The runtime's catalogue

  listMcpServers = () => this.json(GET`/runtime/mcp/servers`, list(connector, "name"), HOT_PATH);

  // Work that agents do on their own: null where this HQ doesn't have it

  listNeedsYou = () => this.jsonOrNull(GET`/needs-you`, needsYou);

  getAutonomy = (agentId: string) => this.jsonOrNull(GET`/agents/${agentId}/autonomy`, autonomy);

  patchAutonomy = (agentId: string, patch: AutonomyPatch) =>
    this.json(PATCH`/agents/${agentId}/autonomy`, autonomy, { body: patch });

  listThreads = (agentId: string, cursor?: string) =>
    this.jsonOrNull(GET`/agents/${agentId}/threads`, threadPage, { query: { cursor } });

  getThread = (threadId: string) => this.jsonOrNull(GET`/threads/${threadId}`, threadDetail);

  threadAction = (threadId: string, action: ThreadAction) =>
    this.json(POST`/threads/${threadId}/${action}`, thread);

  getGoal = (conversationId: string) =>
    this.jsonOrNull(GET`/conversations/${conversationId}/goal`, goalSnapshot);

  /** A refusal is an answer: the page shows why and goes on from the HQ's snapshot. */
  async goalCommand(conversationId: string, command: GoalCommand): Promise<GoalCommandAnswer> {
    const route = POST`/conversations/${conversationId}/goal/commands`;
    const answer = await this.send(route, { body: command });
    if (answer.ok) return { ok: true, result: await hqJson(answer, route.name, goalCommandResult) };
    const failure = await gatewayHttpError(answer, route.name);
    const error = goalRefusal(failure);
    if (!error) throw failure;
    return { ok: false, status: answer.status, error, message: error.message };
  }

  listGoals = (agentId: string) => this.jsonOrNull(GET`/agents/${agentId}/goals`, goals);

  listRoutines = (agentId: string) => this.jsonOrNull(GET`/agents/${agentId}/routines`, routines);

  createRoutine = (agentId: string, request: RoutineRequest) =>
    this.json(POST`/agents/${agentId}/routines`, routine, { body: request });

  patchRoutine = (routineId: string, patch: RoutinePatch) =>
    this.json(PATCH`/routines/${routineId}`, routine, { body: patch });

  deleteRoutine = (routineId: string) => this.done(DELETE`/routines/${routineId}`);

  runRoutine = (routineId: string) => this.json(POST`/routines/${routineId}/run`, routineRun);

  // Phones: null where the HQ can't offer it

  createPhoneOffer = () => this.jsonOrNull(POST`/phone-offers`, phoneOffer, { absent: [404, 503] });

  cancelPhoneOffer = (offerId: string) => this.done(DELETE`/phone-offers/${offerId}`);

  listPhoneApprovals = () =>
    this.jsonOrNull(GET`/phone-approvals`, phoneApprovals, { absent: [404, 503] });

  async decidePhoneApproval(
    approvalId: string,
    decision: "allow" | "deny",
  ): Promise<"done" | "expired" | "stopped"> {
    const answer = await this.send(POST`/phone-approvals/${approvalId}`, { body: { decision } });
    if (!answer.ok && answer.status !== 404 && answer.status !== 409) {
      throw await gatewayHttpError(answer, "decidePhoneApproval");
    }
    await acceptUnread(answer);
    return answer.ok ? "done" : answer.status === 404 ? "expired" : "stopped";
  }

  // Conversations

  listConversations = (params: ConversationListParams = {}) =>
    this.json(GET`/conversations`, conversationPage, {
      query: { ...params },
      timeoutMs: CONVERSATION_READ_TIMEOUT_MS,
    });

  createConversation = (agentId: string, requestId: string, metadata: object = {}) =>
    this.json(POST`/conversations`, conversation, { body: { agentId, requestId, ...metadata } });

  /** What to call a conversation that begins with this text. */
  conversationTitle = (agentId: string, text: string) =>
    this.json(POST`/agents/${agentId}/conversation-title`, conversationTitle, {
      body: { text },
      timeoutMs: TITLE_TIMEOUT_MS,
    });

  getConversation = (id: string) =>
    this.json(GET`/conversations/${id}`, conversation, { timeoutMs: CONVERSATION_READ_TIMEOUT_MS });

  patchConversation = (
    id: string,
    revision: number,
    patch: { title: string } | { effort: MobileEffort | null },
  ) =>
    this.json(PATCH`/conversations/${id}`, conversation, {
      headers: ifMatch(revision),
      body: patch,
    });

  deleteConversation = (id: string, revision: number) =>
    this.done(DELETE`/conversations/${id}`, { headers: ifMatch(revision) });

  archiveConversation = (id: string) => this.json(POST`/conversations/${id}/archive`, conversation);

  restoreConversation = (id: string) => this.json(POST`/conversations/${id}/restore`, conversation);

  getConversationBootstrap = (id: string) =>
    this.json(GET`/conversations/${id}/bootstrap`, bootstrap);

  getConversationMessages = (id: string, params: { limit?: number; before?: string } = {}) =>
    this.json(GET`/conversations/${id}/messages`, messagePage, { query: params });

  // Models

  listModels = () => this.json(GET`/models`, modelCatalog, HOT_PATH);

  refreshModels = () => this.json(POST`/models/refresh`, modelCatalog);

  debugModels = () => this.json(GET`/models?debug=true`, modelsDebug, HOT_PATH);
}

const ifMatch = (revision: number) => ({ "If-Match": `"${revision}"` });
