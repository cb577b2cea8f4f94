import type {
  ConversationPage,
  ConversationRef,
  HqConversationSummary,
  MobileEffort,
} from "../../../shared/conversations.ts";
import type { FailureKind } from "../../../shared/failure-kinds.ts";
import { HQ_OFFLINE } from "../../../shared/hq-away.ts";
import type { MobileApiError } from "../../../shared/hq-error.ts";
import { GatewayHttpError, HqUnreachableError, isTransportFailure } from "../../lib/failures.ts";
import { isWebPage } from "../../lib/page-answer.ts";
import type {
  ConversationListParams,
  GatewayManagementClient,
} from "../management/gateway-management-client.ts";
import { isGone } from "../management/management-errors.ts";
import { isAnswerLost } from "../management/told-failure.ts";
import type { GatewayConversationCache } from "./conversation-cache.ts";

/** The part of the HQ's management interface that conversations need. */
export type ConversationClient = Pick<
  GatewayManagementClient,
  | "listConversations"
  | "getConversation"
  | "createConversation"
  | "getConversationBootstrap"
  | "getConversationMessages"
  | "patchConversation"
  | "deleteConversation"
  | "archiveConversation"
  | "restoreConversation"
>;

export type ConversationPatch =
  { readonly title: string } | { readonly effort: MobileEffort | null };

export class ConversationRepositoryOfflineError extends Error {
  override readonly name = "ConversationRepositoryOfflineError";
  readonly kind: FailureKind = "hqUnreachable";
  readonly apiError: MobileApiError = {
    code: "gateway_offline",
    error: HQ_OFFLINE,
    retryable: true,
  };

  constructor() {
    super(HQ_OFFLINE);
  }
}

export interface ReadThrough<T> {
  readonly value: T;
  /** The value had to come from the cache. */
  readonly offline: boolean;
}

const RECONCILIATION_CONCURRENCY = 4;

export type GatewayConversationRepository = ReturnType<typeof createConversationRepository>;

/**
 * The conversations of one HQ. Lists and summaries come from the cache while the HQ can't be
 * reached; histories and changes need the HQ itself.
 */
export function createConversationRepository(deps: {
  client: ConversationClient;
  cache: GatewayConversationCache;
  onDeleted(conversation: ConversationRef): void;
}) {
  const { client, cache } = deps;
  let offline = false;
  /** Cached conversations may have been deleted on the HQ while nobody was listening. */
  let needsReconciliation = true;

  /** Fails in the same way whatever keeps the HQ out of reach. */
  async function reach<T>(request: () => Promise<T>): Promise<T> {
    try {
      return await request();
    } catch (error) {
      if (!isNetworkFailure(error)) throw error;
      offline = true;
      needsReconciliation = true;
      throw new ConversationRepositoryOfflineError();
    }
  }

  async function read<T>(request: () => Promise<T>): Promise<T> {
    const value = await reach(request);
    offline = false;
    return value;
  }

  async function readThrough<T>(
    fromHq: () => Promise<T>,
    fromCache: () => Promise<T>,
  ): Promise<ReadThrough<T>> {
    try {
      return { value: await read(fromHq), offline: false };
    } catch (error) {
      if (!(error instanceof ConversationRepositoryOfflineError)) throw error;
      return { value: await fromCache(), offline: true };
    }
  }

  /**
   * Only a successful read ends the offline state, so that a change never goes out on a guess. What
   * happened counts, not whether its answer arrived: where that was lost, `look` tells.
   */
  async function write<T>(
    change: () => Promise<T>,
    look: () => Promise<T | false | undefined>,
  ): Promise<T> {
    if (offline) throw new ConversationRepositoryOfflineError();
    return reach(() =>
      change().catch(async (error) => {
        if (!isAnswerLost(error)) throw error;
        const found = await look();
        if (found) return found;
        throw new Error("HQ did not answer. Try again.", { cause: error });
      }),
    );
  }

  /** Without a look, `change` is one that counts once, however often it is asked for. */
  const writeRow = (
    change: () => Promise<HqConversationSummary>,
    look: () => Promise<HqConversationSummary | false> = change,
  ) =>
    write(async () => {
      const summary = await change();
      await cache.putConversation(summary);
      return summary;
    }, look);

  async function purge(id: string): Promise<void> {
    await cache.removeConversation(id);
    deps.onDeleted({ id, origin: "gateway" });
  }

  /** The conversation as the HQ has it now, or null once it is purged. */
  async function refresh(id: string): Promise<HqConversationSummary | null> {
    const summary = await client.getConversation(id).catch((error) => {
      if (isGone(error)) return null;
      if (!(error instanceof GatewayHttpError) || error.status !== 404) throw error;
      throw new HqUnreachableError(error.message);
    });
    if (!summary || summary.status === "deleted") {
      await purge(id);
      return null;
    }
    await cache.putConversation(summary);
    return cache.isDeleted(id) ? null : summary;
  }

  /** Settles what became of cached conversations that this first page should have listed. */
  async function reconcile({ items, nextCursor }: ConversationPage): Promise<void> {
    // A list that is asked for meanwhile comes from the HQ too, and needn't ask the same.
    needsReconciliation = false;
    const present = new Set(items.map(({ id }) => id));
    const end = nextCursor === null ? "" : (items.at(-1)?.updatedAt ?? "");
    const missing = (await cache.getConversations())
      .filter(({ id, kind, updatedAt }) => {
        return kind !== "subagent" && updatedAt > end && !present.has(id);
      })
      .map(({ id }) => id);
    for (let next = 0; next < missing.length; next += RECONCILIATION_CONCURRENCY) {
      const batch = missing.slice(next, next + RECONCILIATION_CONCURRENCY);
      const reads = await Promise.allSettled(batch.map(refresh));
      if (reads.some(({ status }) => status === "rejected")) needsReconciliation = true;
    }
  }

  return {
    list(params: ConversationListParams = {}) {
      const isFirstPage = !params.cursor && !params.agentId;
      return readThrough(
        async () => {
          const page = await client.listConversations(params);
          await cache.putConversationPage(page, params);
          if (isFirstPage && needsReconciliation) await reconcile(page);
          return { ...page, items: page.items.filter(({ id }) => !cache.isDeleted(id)) };
        },
        () => cache.getConversationPage(params),
      );
    },

    get: (id: string): Promise<ReadThrough<HqConversationSummary | null>> =>
      readThrough(
        () => refresh(id),
        async () => {
          const cached = await cache.getConversation(id);
          // What isn't kept here may well be on the HQ.
          if (!cached && !cache.isDeleted(id)) throw new ConversationRepositoryOfflineError();
          if (cached?.status !== "deleted") return cached;
          await cache.removeConversation(id);
          return null;
        },
      ),

    bootstrap: (id: string) => read(() => client.getConversationBootstrap(id)),
    messages: (id: string, params: { limit?: number; before?: string }) =>
      read(() => client.getConversationMessages(id, params)),

    async create(agentId: string, requestId: string): Promise<HqConversationSummary> {
      const known = new Set((await cache.getConversations()).map(({ id }) => id));
      const isNew = ({ id, lastSeq }: HqConversationSummary) => lastSeq === 0 && !known.has(id);
      const created = await write(
        () => client.createConversation(agentId, requestId),
        async () => (await client.listConversations({ agentId })).items.find(isNew),
      );
      await cache.putCreatedConversation(created);
      return created;
    },
    patch: (id: string, revision: number, patch: ConversationPatch) =>
      writeRow(
        () => client.patchConversation(id, revision, patch),
        async () => {
          const summary = await refresh(id);
          return summary !== null && holds(summary, patch) && summary;
        },
      ),
    archive: (id: string) => writeRow(() => client.archiveConversation(id)),
    restore: (id: string) => writeRow(() => client.restoreConversation(id)),
    async delete(id: string, revision: number): Promise<void> {
      await write(
        async () => {
          // A conversation that is gone already counts as deleted.
          await client.deleteConversation(id, revision).catch((error) => {
            if (!isGone(error)) throw error;
          });
          await cache.removeConversation(id);
          return true;
        },
        async () => (await refresh(id)) === null,
      );
    },

    /** The HQ's event stream told of a deletion. */
    forget: (id: string) => cache.removeConversation(id),
  };
}

const holds = (summary: HqConversationSummary, patch: ConversationPatch): boolean =>
  "title" in patch ? summary.title === patch.title : (summary.effort ?? null) === patch.effort;

/** A 503 is an answer of the HQ; a web page or a status beyond is one of whatever stands before it. */
const isNetworkFailure = (error: unknown): boolean =>
  error instanceof GatewayHttpError
    ? error.status === 502 ||
      error.status > 503 ||
      isWebPage(error.body) ||
      error.apiError?.code === "gateway_offline"
    : isTransportFailure(error);
