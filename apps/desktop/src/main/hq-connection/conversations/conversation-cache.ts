import { createHash } from "node:crypto";
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import {
  type ConversationPage,
  conversation,
  type HqConversationSummary,
} from "../../../shared/conversations.ts";
import { parseHqJson } from "../../../shared/json.ts";
import { oneByOne } from "../../../shared/one-by-one.ts";
import {
  list,
  type Read,
  type Reader,
  readAs,
  record,
  text,
  textOrNull,
} from "../../../shared/reader.ts";
import { isRecord, parseJson } from "../../../shared/records.ts";
import { replaceFile } from "../../lib/atomic-file.ts";
import { quietTimeout } from "../../lib/timers.ts";
import type { ConversationListParams } from "../management/gateway-management-client.ts";

/** How long a change may wait, so that one write serves many. */
const WRITE_DELAY_MS = 10_000;
/** The file keeps what the first page lists, and of the others so many that were used last. */
const MOST_OTHERS = 50;

export type GatewayConversationCache = ReturnType<
  ReturnType<typeof createConversationCaches>["of"]
>;

/** The caches of all HQs in one data folder; they take turns at writing. */
export function createConversationCaches(dataDir: string) {
  const folder = join(dataDir, "gateway-conversations");
  const inTurn = oneByOne();
  const open = new Map<string, ReturnType<typeof openCache>>();

  /**
   * What the application last read of one HQ's conversations, to show while the HQ is away. It lives
   * in memory; the file is for the next start, and a write that fails is made up for by the next one.
   */
  function openCache(key: string, hqName: string) {
    const file = join(folder, key, "cache.json");
    const deletedConversationIds = new Set<string>();
    let rows = new Map<string, HqConversationSummary>();
    let pages = new Map<string, CachedListPage>();
    /** Listed first or asked for by itself; the last one stands last. */
    let used = new Set<string>();
    const loaded = readJson(file).then((value) => {
      const { conversations, listPages } = cacheDocument(value, hqName);
      // Older versions kept rows that nobody had checked.
      rows = readEach("cached conversation", conversations, conversation);
      pages = readEach("cached list", listPages, listPage);
      used = new Set(rows.keys());
    });
    let cancelWrite: (() => void) | undefined;
    let written = "";

    const write = () =>
      inTurn(async () => {
        if (!cancelWrite) return;
        cancelWrite();
        cancelWrite = undefined;
        const text = textOf(documentOf(hqName, rows, pages, used));
        if (text === written) return;
        await mkdir(join(folder, key), { recursive: true });
        await writeText(file, text);
        if (!written) await enterInIndex(join(folder, "index.json"), key, hqName);
        written = text;
      }).catch((error) => {
        console.warn("[chat] the conversation cache could not be written:", error);
      });

    const change = async (apply: () => void) => {
      await loaded;
      apply();
      cancelWrite ??= quietTimeout(write, WRITE_DELAY_MS);
    };

    const put = (row: HqConversationSummary) => {
      if (!deletedConversationIds.has(row.id)) rows.set(row.id, row);
    };
    const use = (row: HqConversationSummary) => {
      put(row);
      used.delete(row.id);
      used.add(row.id);
    };
    const putPage = (key: string, ids: readonly string[], nextCursor: string | null) =>
      pages.set(key, { ids: ids.filter((id) => !deletedConversationIds.has(id)), nextCursor });
    /** On the pages that would list it. */
    const putFirst = (created: HqConversationSummary) => {
      for (const [key, { ids }] of pages) {
        const params = parseJson(key);
        if (!isRecord(params)) continue;
        if (params.agentId !== null && params.agentId !== created.agentId) continue;
        // Everything moved on by one, so a later page no longer holds what its cursor says.
        if (params.cursor !== null) pages.delete(key);
        else {
          const others = ids.filter((id) => id !== created.id);
          putPage(key, [created.id, ...others].slice(0, Number(params.limit)), null);
        }
      }
    };
    /** Phones and agents begin conversations too, and go on with old ones. */
    const isMissing = ({ id, kind, updatedAt }: HqConversationSummary) => {
      const { ids = [], nextCursor = null } = pages.get(pageKey({})) ?? {};
      const last = rows.get(ids.at(-1) ?? "");
      const isReached = nextCursor === null || updatedAt > (last?.updatedAt ?? "");
      return kind !== "subagent" && !ids.includes(id) && isReached;
    };

    return {
      write,
      async getConversationPage(params: ConversationListParams): Promise<ConversationPage> {
        await loaded;
        const page = pages.get(pageKey(params));
        return {
          items: page?.ids.flatMap((id) => rows.get(id) ?? []) ?? [],
          nextCursor: page?.nextCursor ?? null,
        };
      },
      async getConversation(id: string): Promise<HqConversationSummary | null> {
        await loaded;
        return rows.get(id) ?? null;
      },
      async getConversations(): Promise<HqConversationSummary[]> {
        await loaded;
        return [...rows.values()];
      },
      /** Whether the HQ confirmed the deletion: a read that began earlier must not bring it back. */
      isDeleted: (id: string): boolean => deletedConversationIds.has(id),
      putConversationPage: (
        { items, nextCursor }: ConversationPage,
        params: ConversationListParams,
      ) =>
        change(() => {
          const key = pageKey(params);
          items.forEach(isKeptPage(key) ? use : put);
          const ids = items.map(({ id }) => id);
          putPage(key, ids, nextCursor);
        }),
      /** One that the first page should list, and doesn't, comes first there. */
      putConversation: (summary: HqConversationSummary) =>
        change(() => {
          use(summary);
          if (isMissing(summary)) putFirst(summary);
        }),
      /** Puts a new conversation first on the pages that would list it. */
      putCreatedConversation: (created: HqConversationSummary) =>
        change(() => {
          use(created);
          putFirst(created);
        }),
      removeConversation(id: string) {
        deletedConversationIds.add(id);
        return change(() => {
          rows.delete(id);
          for (const [key, { ids, nextCursor }] of pages) putPage(key, ids, nextCursor);
        });
      },
    };
  }

  return {
    of(hqName: string) {
      const key = createHash("sha256").update(hqName).digest("hex");
      const opened = open.get(key) ?? openCache(key, hqName);
      open.set(key, opened);
      return opened;
    },
    /** Writes what still waits for it. */
    async flush(): Promise<void> {
      await Promise.all([...open.values()].map(({ write }) => write()));
    },
  };
}

type CachedListPage = Read<typeof listPage>;
const listPage = record({
  ids: list(text),
  nextCursor: textOrNull,
});

const readEach = <T>(name: string, kept: object, reader: Reader<T>): Map<string, T> =>
  new Map(
    Object.entries(kept).flatMap(([key, value]) => {
      const read = readAs(name, value, reader);
      return read ? [[key, read]] : [];
    }),
  );

interface ConversationCacheDocument {
  readonly schemaVersion: 2;
  /** The HQ's name. */
  readonly gatewayId: string;
  readonly conversations: Readonly<Record<string, HqConversationSummary>>;
  readonly listPages: Readonly<Record<string, CachedListPage>>;
}

const DEFAULT_PAGE_SIZE = 50;

const pageKey = ({ agentId, limit, cursor }: ConversationListParams): string =>
  JSON.stringify({
    agentId: agentId ?? null,
    limit: limit ?? DEFAULT_PAGE_SIZE,
    cursor: cursor ?? null,
  });

/** Were it those of each agent, the file would grow with their number. */
const isKeptPage = (key: string): boolean => {
  const params = parseJson(key);
  return isRecord(params) && params.cursor === null && params.agentId === null;
};

/** Another HQ's file, one of another version and a torn one all count as empty. */
function cacheDocument(value: unknown, hqName: string): ConversationCacheDocument {
  const isOurs =
    isRecord(value) &&
    value.schemaVersion === 2 &&
    value.gatewayId === hqName &&
    isRecord(value.conversations) &&
    isRecord(value.listPages);
  return isOurs
    ? (value as unknown as ConversationCacheDocument)
    : { schemaVersion: 2, gatewayId: hqName, conversations: {}, listPages: {} };
}

/** What the file keeps: were it all that was ever listed, every start and write would grow with it. */
function documentOf(
  hqName: string,
  rows: ReadonlyMap<string, HqConversationSummary>,
  pages: ReadonlyMap<string, CachedListPage>,
  used: ReadonlySet<string>,
): ConversationCacheDocument {
  const keptPages = [...pages].filter(([key]) => isKeptPage(key));
  const listed = new Set(keptPages.flatMap(([, { ids }]) => ids));
  // A sub-agent's conversation is deleted with its parent's, and nobody tells of it.
  const isKept = (id: string) => !listed.has(id) && rows.get(id)?.kind !== "subagent";
  const others = [...used].filter(isKept).slice(-MOST_OTHERS);
  const kept = [...others, ...listed].flatMap((id) => {
    const row = rows.get(id);
    return row ? [[id, row] as const] : [];
  });
  return {
    schemaVersion: 2,
    gatewayId: hqName,
    conversations: Object.fromEntries(kept),
    listPages: Object.fromEntries(keptPages),
  };
}

/** Tells a person which folder belongs to which HQ; the application never reads it. */
async function enterInIndex(path: string, key: string, hqName: string): Promise<void> {
  const index = await readJson(path);
  const known = isRecord(index) ? index : { schemaVersion: 1 };
  const gateways = { ...(isRecord(known.gateways) ? known.gateways : {}), [key]: hqName };
  await writeText(path, textOf({ ...known, gateways }));
}

const readJson = async (path: string): Promise<unknown> =>
  parseHqJson(await readFile(path, "utf8").catch(() => ""));

const textOf = (value: unknown): string => JSON.stringify(value, null, 2);

const writeText = (path: string, text: string): Promise<void> =>
  replaceFile(path, text, { flush: false });
