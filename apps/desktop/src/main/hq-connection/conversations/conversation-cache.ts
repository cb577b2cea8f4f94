import { createHash } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { HqConversationSummary } from "../../../shared/conversations.ts";
import { parseJson } from "../../../shared/json.ts";
import { isRecord } from "../../../shared/records.ts";
import { createTurns } from "../../../shared/turns.ts";
import { replaceFile } from "../../lib/atomic-file.ts";
import { readAs } from "../../lib/reader.ts";
import { type ConversationPage, conversation } from "../management/answers/conversations.ts";
import type { ConversationListParams } from "../management/management-client.ts";

/**
 * What the application last read of one HQ's conversations, to show while the HQ is away. Writing
 * never fails the caller: the HQ has already answered, and the next write replaces a broken file.
 */
export interface GatewayConversationCache {
  getConversationPage(params: ConversationListParams): Promise<ConversationPage>;
  getConversation(id: string): Promise<HqConversationSummary | null>;
  getConversationIds(): Promise<string[]>;
  /** Whether the HQ confirmed the deletion: a read that began earlier must not bring it back. */
  isDeleted(id: string): boolean;
  putConversationPage(page: ConversationPage, params: ConversationListParams): Promise<void>;
  putConversations(summaries: readonly HqConversationSummary[]): Promise<void>;
  /** Puts a new conversation first on the pages that would list it. */
  putCreatedConversation(summary: HqConversationSummary): Promise<void>;
  removeConversation(id: string): Promise<void>;
}

/** The caches of all HQs in one data folder; they take turns at writing. */
export function createConversationCaches(
  dataDir: string,
): (gatewayId: string) => GatewayConversationCache {
  const folder = join(dataDir, "gateway-conversations");
  const inTurn = createTurns();
  const deletedConversationIds = new Map<string, Set<string>>();

  return (gatewayId) => {
    const key = createHash("sha256").update(gatewayId).digest("hex");
    const file = join(folder, key, "cache.json");
    const deleted = deletedConversationIds.get(key) ?? new Set();
    deletedConversationIds.set(key, deleted);

    const read = async () => cacheDocument(await readJson(file), gatewayId);

    const change = (
      apply: (document: ConversationCacheDocument) => ConversationCacheDocument,
    ): Promise<void> =>
      inTurn(async () => {
        const document = without(deleted, apply(await read()));
        await mkdir(join(folder, key), { recursive: true });
        await writeJson(file, document);
        await enterInIndex(join(folder, "index.json"), key, gatewayId);
      }).catch((error) => {
        console.warn("[chat] the conversation cache could not be written:", error);
      });

    return {
      async getConversationPage(params) {
        const { conversations, listPages } = await read();
        const page = listPages[pageKey(params)];
        return {
          items: page?.ids.flatMap((id) => rowOf(conversations[id]) ?? []) ?? [],
          nextCursor: page?.nextCursor ?? null,
        };
      },
      getConversation: async (id) => rowOf((await read()).conversations[id]),
      getConversationIds: async () => Object.keys((await read()).conversations).sort(),
      isDeleted: (id) => deleted.has(id),
      putConversationPage: (page, params) => change((document) => withPage(document, page, params)),
      putConversations: (summaries) => change((document) => withRows(document, summaries)),
      putCreatedConversation: (summary) => change((document) => withCreated(document, summary)),
      removeConversation(id) {
        deleted.add(id);
        return change((document) => document);
      },
    };
  };
}

interface CachedListPage {
  readonly ids: readonly string[];
  readonly nextCursor: string | null;
}

interface ConversationCacheDocument {
  readonly schemaVersion: 2;
  readonly gatewayId: string;
  readonly conversations: Readonly<Record<string, HqConversationSummary>>;
  readonly listPages: Readonly<Record<string, CachedListPage>>;
}

/** Older versions kept rows that nobody had checked. */
const rowOf = (kept: HqConversationSummary | undefined): HqConversationSummary | null =>
  (kept && readAs("cached conversation", kept, conversation)) ?? null;

const DEFAULT_PAGE_SIZE = 50;

const pageKey = ({ agentId, limit, cursor }: ConversationListParams): string =>
  JSON.stringify({
    agentId: agentId ?? null,
    limit: limit ?? DEFAULT_PAGE_SIZE,
    cursor: cursor ?? null,
  });

/** Another HQ's file, one of another version and a torn one all count as empty. */
function cacheDocument(value: unknown, gatewayId: string): ConversationCacheDocument {
  const isOurs =
    isRecord(value) &&
    value.schemaVersion === 2 &&
    value.gatewayId === gatewayId &&
    isRecord(value.conversations) &&
    isRecord(value.listPages);
  return isOurs
    ? (value as unknown as ConversationCacheDocument)
    : { schemaVersion: 2, gatewayId, conversations: {}, listPages: {} };
}

const withRows = (
  document: ConversationCacheDocument,
  rows: readonly HqConversationSummary[],
): ConversationCacheDocument => ({
  ...document,
  conversations: {
    ...document.conversations,
    ...Object.fromEntries(rows.map((row) => [row.id, row])),
  },
});

function withPage(
  document: ConversationCacheDocument,
  { items, nextCursor }: ConversationPage,
  params: ConversationListParams,
): ConversationCacheDocument {
  const page = { ids: items.map(({ id }) => id), nextCursor };
  return {
    ...withRows(document, items),
    listPages: { ...document.listPages, [pageKey(params)]: page },
  };
}

function withCreated(
  document: ConversationCacheDocument,
  created: HqConversationSummary,
): ConversationCacheDocument {
  const pages = Object.entries(document.listPages).flatMap(([key, page]) => {
    const params = parseJson(key);
    if (!isRecord(params)) return [];
    if (params.agentId !== null && params.agentId !== created.agentId) return [[key, page]];
    // Everything moved on by one, so a later page no longer holds what its cursor says.
    if (params.cursor !== null) return [];
    const ids = [created.id, ...page.ids.filter((id) => id !== created.id)];
    return [[key, { ids: ids.slice(0, Number(params.limit)), nextCursor: null }]];
  });
  return { ...withRows(document, [created]), listPages: Object.fromEntries(pages) };
}

function without(
  deleted: ReadonlySet<string>,
  document: ConversationCacheDocument,
): ConversationCacheDocument {
  const rows = Object.entries(document.conversations).filter(([id]) => !deleted.has(id));
  const pages = Object.entries(document.listPages).map(([key, page]) => [
    key,
    { ...page, ids: page.ids.filter((id) => !deleted.has(id)) },
  ]);
  return {
    ...document,
    conversations: Object.fromEntries(rows),
    listPages: Object.fromEntries(pages),
  };
}

/** Tells a person which folder belongs to which HQ; the application never reads it. */
async function enterInIndex(path: string, key: string, gatewayId: string): Promise<void> {
  const index = await readJson(path);
  const known = isRecord(index) ? index : { schemaVersion: 1 };
  const gateways = { ...(isRecord(known.gateways) ? known.gateways : {}), [key]: gatewayId };
  await writeJson(path, { ...known, gateways });
}

const readJson = async (path: string): Promise<unknown> =>
  parseJson(await readFile(path, "utf8").catch(() => ""));

const writeJson = (path: string, value: unknown): Promise<void> =>
  replaceFile(path, JSON.stringify(value, null, 2), { flush: false });
