import type {
  ConversationBootstrap,
  ConversationListResult,
  ConversationRef,
  ConversationSummary,
  HqConversationSummary,
  MessagePage,
} from "../../../shared/conversations.ts";
import type { ConversationListParams } from "../management/gateway-management-client.ts";
import {
  type ConversationPatch,
  ConversationRepositoryOfflineError,
  type GatewayConversationRepository,
} from "./conversation-repository.ts";

export interface ConversationContext {
  /** Whether the HQ was verified; otherwise its conversations are read-only. */
  readonly online: boolean;
  /** None until the application knows an HQ. */
  readonly repository: GatewayConversationRepository | null;
}

/** The one authority on conversations, whichever HQ is active. */
export interface ConversationController {
  configure(context: ConversationContext): void;
  list(params?: ConversationListParams): Promise<ConversationListResult>;
  find(ref: ConversationRef): Promise<ConversationSummary | null>;
  bootstrap(ref: ConversationRef): Promise<ConversationBootstrap>;
  messages(ref: ConversationRef, params: { limit?: number; before?: string }): Promise<MessagePage>;
  create(agentId: string, requestId: string): Promise<ConversationSummary>;
  patch(
    ref: ConversationRef,
    revision: number,
    patch: ConversationPatch,
  ): Promise<ConversationSummary>;
  delete(ref: ConversationRef, revision: number): Promise<void>;
  archive(ref: ConversationRef): Promise<ConversationSummary>;
  restore(ref: ConversationRef): Promise<ConversationSummary>;
}

export function createConversationController(): ConversationController {
  let context: ConversationContext = { online: false, repository: null };

  function readable(): GatewayConversationRepository {
    if (!context.repository) throw new ConversationRepositoryOfflineError();
    return context.repository;
  }

  function writable(): GatewayConversationRepository {
    if (!context.online) throw new ConversationRepositoryOfflineError();
    return readable();
  }

  return {
    configure(next) {
      context = next;
    },

    async list(params) {
      const { repository } = context;
      if (!repository) {
        return { items: [], nextCursor: null, authority: "unresolved", gatewayOnline: false };
      }
      const page = await repository.list(params);
      const offline = page.offline || !context.online;
      return {
        items: page.value.items.map((summary) => view(summary, offline)),
        nextCursor: page.value.nextCursor,
        authority: "gateway",
        gatewayOnline: !offline,
      };
    },

    async find({ id }) {
      const { value, offline } = await readable().get(id);
      return value && view(value, offline || !context.online);
    },

    async bootstrap({ id }) {
      const bootstrap = await readable().bootstrap(id);
      return { ...bootstrap, conversation: view(bootstrap.conversation, !context.online) };
    },

    messages: async ({ id }, params) => readable().messages(id, params),

    create: async (agentId, requestId) => view(await writable().create(agentId, requestId)),
    patch: async ({ id }, revision, patch) => view(await writable().patch(id, revision, patch)),
    delete: async ({ id }, revision) => writable().delete(id, revision),
    archive: async ({ id }) => view(await writable().archive(id)),
    restore: async ({ id }) => view(await writable().restore(id)),
  };
}

const view = (summary: HqConversationSummary, offline = false): ConversationSummary => ({
  ...summary,
  origin: "gateway",
  offline,
  readOnly: offline || summary.status === "archived" || summary.status === "deleted",
});
