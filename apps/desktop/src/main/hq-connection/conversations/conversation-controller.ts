import type {
  ConversationBootstrap,
  ConversationListResult,
  ConversationRef,
  ConversationSummary,
  HqConversationSummary,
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

export type ConversationController = ReturnType<typeof createConversationController>;

/** The one authority on conversations, whichever HQ is active. */
export function createConversationController() {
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
    configure(next: ConversationContext): void {
      context = next;
    },

    async list(params?: ConversationListParams): Promise<ConversationListResult> {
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

    async find({ id }: ConversationRef): Promise<ConversationSummary | null> {
      const { value, offline } = await readable().get(id);
      return value && view(value, offline || !context.online);
    },

    async bootstrap({ id }: ConversationRef): Promise<ConversationBootstrap> {
      const bootstrap = await readable().bootstrap(id);
      return { ...bootstrap, conversation: view(bootstrap.conversation, !context.online) };
    },

    messages: async ({ id }: ConversationRef, params: { limit?: number; before?: string }) =>
      readable().messages(id, params),

    create: async (agentId: string, requestId: string) =>
      view(await writable().create(agentId, requestId)),
    patch: async ({ id }: ConversationRef, revision: number, patch: ConversationPatch) =>
      view(await writable().patch(id, revision, patch)),
    delete: async ({ id }: ConversationRef, revision: number) => writable().delete(id, revision),
    archive: async ({ id }: ConversationRef) => view(await writable().archive(id)),
    restore: async ({ id }: ConversationRef) => view(await writable().restore(id)),
  };
}

const view = (summary: HqConversationSummary, offline = false): ConversationSummary => ({
  ...summary,
  origin: "gateway",
  offline,
});
