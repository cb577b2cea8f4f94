import { isDeepStrictEqual } from "node:util";
import { bridge } from "../../../shared/bridge-contract.ts";
import { EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import type { GatewayConnectionProfile } from "../../../shared/hq.ts";
import { createLatest } from "../../../shared/latest.ts";
import { errorMessage } from "../../lib/error-message.ts";
import { HqUnreachableError } from "../../lib/failures.ts";
import type { PushToPage } from "../../lib/push-to-page.ts";
import type { SettingsStore } from "../../settings/settings-store.ts";
import { type ActiveHq, clientFor } from "../active-hq/active-hq.ts";
import { endpointWithCapabilities } from "../active-hq/endpoint.ts";
import {
  classifyConversationGatewayFailure,
  verifyConversationGateway,
} from "../active-hq/hq-check.ts";
import { isAnotherHq, isSamePlace, remoteHqName } from "../active-hq/hq-switch.ts";
import type { GatewayConversationCache } from "../conversations/conversation-cache.ts";
import type { ConversationController } from "../conversations/conversation-controller.ts";
import {
  createConversationRepository,
  type GatewayConversationRepository,
} from "../conversations/conversation-repository.ts";
import { createHqEvents } from "../events/hq-events.ts";
import { GatewayManagementClient } from "../management/gateway-management-client.ts";
import type { ChatService } from "./chat-service.ts";

interface KnownHq {
  readonly gatewayId: string;
  readonly repository: GatewayConversationRepository;
}

/**
 * Points conversations and chat at the active HQ: online once the HQ is verified, otherwise
 * read-only. Only the newest refresh, loss or end of the application may change anything. None fails.
 */
export function createChatRuntime(deps: {
  activeHq: ActiveHq;
  settings: Pick<SettingsStore, "get" | "set">;
  conversations: ConversationController;
  chat: ChatService;
  cacheOf(hqName: string): GatewayConversationCache;
  push: PushToPage;
}) {
  const { activeHq, conversations, chat, push } = deps;
  const installs = createLatest();
  let installed: KnownHq | null = null;
  /** The HQ whose agents and conversations the pages hold. */
  let shown: GatewayConnectionProfile | undefined;
  let onlineWith: string | undefined;
  /** The pages have taken in that there is no HQ to write to. */
  let isAwayKnown = false;
  let disposed = false;

  const events = createHqEvents({
    getEndpoint: activeHq.endpoint,
    push,
    forgetConversation: async (id) => installed?.repository.forget(id),
  });

  /** The pages list conversations again and, with the HQ online, subscribe to the open ones. */
  function announceChange(online: boolean): void {
    isAwayKnown = !online;
    const conversation = EVERY_CONVERSATION;
    push(bridge.onChatConversationInvalidated, { type: "changed", conversation });
  }

  /** Whether or not another HQ can be reached, nothing of the last one may stand for it. */
  function noticeSwitch(profile: GatewayConnectionProfile): void {
    const before = shown ?? profile;
    if (!isAnotherHq(before, profile)) {
      shown = { ...before, ...profile };
      return;
    }
    shown = profile;
    isAwayKnown = false;
    install(false, null);
    chat.leaveHq();
    push(bridge.onHqSwitched);
  }

  function begin(): () => boolean {
    onlineWith = undefined;
    const { isLast } = installs.begin();
    return () => !disposed && isLast();
  }

  const activeEndpoint = () => activeHq.endpoint().catch(() => null);

  /** An HQ that doesn't say who it is has no conversations that could be kept apart. */
  const known = (
    profile: GatewayConnectionProfile,
    client: GatewayManagementClient,
  ): KnownHq | null => {
    const { mode, gatewayId } = profile;
    if (!gatewayId) return null;
    const repository = createConversationRepository({
      client,
      cache: deps.cacheOf(mode === "local" ? gatewayId : remoteHqName(profile)),
      onDeleted: (conversation) =>
        push(bridge.onChatConversationInvalidated, { type: "deleted", conversation }),
    });
    return { gatewayId, repository };
  };

  function install(online: boolean, next: KnownHq | null): void {
    installed = next;
    conversations.configure({ online, repository: next?.repository ?? null });
  }

  /** Whether it was applied: something newer may have begun meanwhile. */
  async function installOffline(isCurrent: () => boolean): Promise<boolean> {
    const profile = await activeHq.profile();
    const endpoint = await activeEndpoint();
    if (!isCurrent()) return false;
    noticeSwitch(profile);
    const { gatewayId } = profile;
    const kept = installed?.gatewayId === gatewayId ? installed : null;
    install(false, kept ?? known(profile, endpoint ? clientFor(endpoint) : unreachableClient));
    chat.disconnect();
    return true;
  }

  async function refresh(isCurrent: () => boolean): Promise<boolean> {
    try {
      return await goOnline(isCurrent);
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

  async function goOnline(isCurrent: () => boolean): Promise<boolean> {
    const asked = await activeHq.profile();
    const endpoint = await activeEndpoint();
    if (!isCurrent()) return false;
    noticeSwitch(asked);
    if (!endpoint) {
      await installOffline(isCurrent);
      return false;
    }
    const { identity, startedAt, apiVersion, capabilities } = await verifyConversationGateway(
      clientFor(endpoint),
    );
    if (!isCurrent()) return false;
    // Before an account has named the HQ, its key does.
    const { gatewayId = identity.publicKey } = identity;
    const profile = await activeHq.profile();
    // The user may have chosen another HQ meanwhile, whose own refresh has yet to begin.
    if (!isCurrent() || !isSamePlace(asked, profile)) return false;
    const verified = { ...profile, gatewayId, apiVersion, capabilities };
    // A full disk keeps nobody from an HQ, whatever is new of it.
    if (!isDeepStrictEqual(verified, profile)) {
      await deps.settings.set({ gatewayConnection: verified }).catch((error: unknown) => {
        console.warn(`[chat] could not note what the HQ can do: ${errorMessage(error)}`);
      });
    }
    if (!isCurrent()) return false;
    noticeSwitch(verified);
    const live = endpointWithCapabilities(endpoint, capabilities);
    install(true, known(verified, clientFor(live)));
    if (installed) chat.connect(live);
    else chat.disconnect();
    onlineWith = startedAt;
    return true;
  }

  return {
    /**
     * Verifies the HQ, goes online with it, follows its events and lets the pages begin anew. False
     * when that failed; null when something newer began, so that nobody tries again for this one.
     */
    async connect(): Promise<boolean | null> {
      events.stop();
      const isCurrent = begin();
      const online = await refresh(isCurrent);
      if (!isCurrent()) return null;
      // What changes between the pages' reading and the first event would never be told.
      if (online) await events.restart();
      if (!isCurrent()) return null;
      if (online || !isAwayKnown) announceChange(online);
      return online;
    },

    /**
     * Another HQ was chosen: the pages forget the last one before the new one has answered anything.
     * What is saved there, such as a key, would go to the new one.
     */
    async leaveLastHq(): Promise<void> {
      events.stop();
      const isCurrent = begin();
      const profile = await activeHq.profile();
      if (isCurrent()) noticeSwitch(profile);
    },

    /** The `startedAt` of the HQ's process that it is online with; none while it connects anew. */
    onlineWith: () => onlineWith,

    /** The HQ stopped answering: cached conversations stay, read-only. */
    async goOffline(): Promise<void> {
      events.stop();
      const isCurrent = begin();
      if ((await installOffline(isCurrent)) && isCurrent()) announceChange(false);
    },

    dispose(): void {
      disposed = true;
      events.stop();
      chat.disconnect();
    },
  };
}

/** Lets a repository answer from its cache while there is no HQ to ask. */
const unreachableClient = new GatewayManagementClient("", "", {
  assertHqThere: () => Promise.reject(new HqUnreachableError("HQ connection unavailable")),
});
