import { bridge } from "../../../shared/bridge-contract.ts";
import { EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import { createEpoch } from "../../lib/epoch.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import { HqUnreachableError } from "../../lib/transport-failure.ts";
import { type ActiveHq, type ConnectionSettings, clientFor } from "../active-hq/active-hq.ts";
import {
  chatConnection,
  endpointWithCapabilities,
  type GatewayEndpoint,
} from "../active-hq/endpoint.ts";
import {
  classifyConversationGatewayFailure,
  verifyConversationGateway,
} from "../active-hq/hq-check.ts";
import type { GatewayConversationCache } from "../conversations/conversation-cache.ts";
import type { ConversationController } from "../conversations/conversation-controller.ts";
import {
  type ConversationClient,
  createConversationRepository,
  type GatewayConversationRepository,
} from "../conversations/conversation-repository.ts";
import { createHqEvents } from "../events/hq-events.ts";
import type { GatewayChatConnection } from "../sockets/chat-socket.ts";
import type { ChatService } from "./chat-service.ts";

/**
 * Points conversations and chat at the active HQ: online once the HQ is verified, otherwise
 * read-only. Only the newest refresh, loss or end of the application may change anything.
 */
export interface ChatRuntime {
  /**
   * Verifies the HQ, goes online with it, follows its events and lets the pages begin anew. False
   * when that failed; null when something newer began, so that nobody tries again for this one.
   */
  connect(): Promise<boolean | null>;
  /** The HQ stopped answering: cached conversations stay, read-only. */
  goOffline(): Promise<void>;
  /** Where a live view of an agent's browser is opened. */
  liveViewConnection(): GatewayChatConnection | null;
  dispose(): void;
}

interface KnownHq {
  readonly gatewayId: string;
  readonly repository: GatewayConversationRepository;
}

export function createChatRuntime(deps: {
  activeHq: ActiveHq;
  settings: ConnectionSettings;
  conversations: ConversationController;
  chat: ChatService;
  cacheOf(gatewayId: string): GatewayConversationCache;
  push: PushToPage;
}): ChatRuntime {
  const { activeHq, conversations, chat, push } = deps;
  const epoch = createEpoch();
  let installed: KnownHq | null = null;
  let liveView: GatewayEndpoint | null = null;
  let disposed = false;

  const events = createHqEvents({
    getEndpoint: activeHq.endpoint,
    push,
    forgetConversation: async (id) => installed?.repository.forget(id),
  });

  /** The pages list conversations again and subscribe to the open ones. */
  function announceChange(): void {
    const conversation = EVERY_CONVERSATION;
    push(bridge.onChatConversationInvalidated, { type: "changed", conversation });
  }

  function begin(): () => boolean {
    const isNewest = epoch.begin();
    return () => !disposed && isNewest();
  }

  const activeEndpoint = () => activeHq.endpoint().catch(() => null);

  /** An HQ that doesn't say who it is has no conversations that could be kept apart. */
  const known = (gatewayId: string | undefined, client: ConversationClient): KnownHq | null =>
    gatewayId
      ? {
          gatewayId,
          repository: createConversationRepository({
            client,
            cache: deps.cacheOf(gatewayId),
            onDeleted: (conversation) =>
              push(bridge.onChatConversationInvalidated, { type: "deleted", conversation }),
          }),
        }
      : null;

  function install(online: boolean, next: KnownHq | null): void {
    installed = next;
    conversations.configure({ online, repository: next?.repository ?? null });
  }

  /** Whether it was applied: something newer may have begun meanwhile. */
  async function installOffline(isCurrent: () => boolean): Promise<boolean> {
    const { gatewayId } = await activeHq.profile();
    const endpoint = await activeEndpoint();
    if (!isCurrent()) return false;
    const kept = installed?.gatewayId === gatewayId ? installed : null;
    install(false, kept ?? known(gatewayId, endpoint ? clientFor(endpoint) : unreachableClient));
    chat.disconnect();
    return true;
  }

  async function refresh(isCurrent: () => boolean): Promise<boolean> {
    const endpoint = await activeEndpoint();
    if (!isCurrent()) return false;
    if (!endpoint) {
      await installOffline(isCurrent);
      return false;
    }
    try {
      return await goOnline(endpoint, isCurrent);
    } catch (error) {
      await installOffline(isCurrent);
      if (isCurrent()) {
        const conversation = EVERY_CONVERSATION;
        push(bridge.onChatConnectionError, {
          conversation,
          ...classifyConversationGatewayFailure(error),
        });
      }
      return false;
    }
  }

  async function goOnline(endpoint: GatewayEndpoint, isCurrent: () => boolean): Promise<boolean> {
    liveView = endpoint;
    const { identity, apiVersion, capabilities } = await verifyConversationGateway(
      clientFor(endpoint),
    );
    if (!isCurrent()) return false;
    const { gatewayId } = identity;
    liveView = endpointWithCapabilities(endpoint, capabilities);
    const profile = await activeHq.profile();
    // Switching back to the local HQ takes as long as that needs to start.
    const isSwitched = (profile.mode === "local") !== (endpoint.mode === "local");
    if (!isCurrent() || isSwitched) return false;
    await deps.settings.set({
      gatewayConnection: { ...profile, gatewayId, apiVersion, capabilities },
    });
    if (!isCurrent()) return false;
    install(true, known(gatewayId, clientFor(liveView)));
    if (installed) chat.connect(liveView);
    else chat.disconnect();
    return true;
  }

  return {
    async connect() {
      events.stop();
      const isCurrent = begin();
      const online = await refresh(isCurrent);
      if (!isCurrent()) return null;
      if (online) {
        events.restart();
        announceChange();
      }
      return online;
    },

    async goOffline() {
      events.stop();
      const isCurrent = begin();
      if ((await installOffline(isCurrent)) && isCurrent()) announceChange();
    },

    liveViewConnection: () => liveView && chatConnection(liveView),

    dispose() {
      disposed = true;
      events.stop();
      installed = null;
      chat.disconnect();
    },
  };
}

const unreachable = () => Promise.reject(new HqUnreachableError("HQ connection unavailable"));

/** Lets a repository answer from its cache while there is no HQ to ask. */
const unreachableClient: ConversationClient = {
  listConversations: unreachable,
  getConversation: unreachable,
  createConversation: unreachable,
  getConversationBootstrap: unreachable,
  getConversationMessages: unreachable,
  patchConversation: unreachable,
  deleteConversation: unreachable,
  archiveConversation: unreachable,
  restoreConversation: unreachable,
};
