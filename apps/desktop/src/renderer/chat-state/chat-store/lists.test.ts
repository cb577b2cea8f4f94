import { setImmediate as turn } from "node:timers/promises";
import { expect, it } from "vitest";
import type {
  ConversationInvalidation,
  ConversationSummary,
} from "../../../shared/conversations.ts";
import { mulberry32 } from "../../lib/random.ts";
import { listOf, summary } from "../testing/fixtures.ts";
import { apiError, chatHarness } from "./testing/harness.ts";

const WALKS = 300;
const PAGE = 3;

it("lacks no chat and keeps none that is gone, whatever is read, changed and missed in whatever order", async () => {
  const faults: string[] = [];
  for (let seed = 1; seed <= WALKS; seed += 1) {
    const odd = await walk(seed);
    if (odd.length > 0) faults.push(`Walk ${seed}: ${odd.join(", ")}`);
  }
  expect(faults).toEqual([]);
});

/** Answers what the page has wrong after chats were changed while it read them. */
async function walk(seed: number): Promise<string[]> {
  const draw = mulberry32(seed);
  const any = <T>(items: Iterable<T>): T | undefined => {
    const all = [...items];
    return all[Math.floor(draw() * all.length)];
  };

  let time = 1000;
  const rows = new Map<string, ConversationSummary>();
  const put = (row: ConversationSummary) => {
    rows.set(row.id, { ...row, revision: row.revision + 1, updatedAt: `${++time}` });
    return row.id;
  };
  const make = () => put(summary({ id: `c${time}`, agentId: any(["a", "a", "b", "c"]) ?? "" }));
  while (rows.size < 20) make();

  const underWay = new Set<() => void>();
  let isRefusing = false;
  /** It reaches the HQ at some time, and the page at another. */
  async function ask<T>(answer: () => T): Promise<T> {
    const wait = () => new Promise<void>((resolve) => void underWay.add(resolve));
    await wait();
    if (isRefusing) throw apiError("unavailable");
    const told = answer();
    await wait();
    return told;
  }
  const tell = (type: ConversationInvalidation["type"], id: string) =>
    chat.get().invalidateConversation({ type, conversation: { id, origin: "gateway" } });
  const chat = chatHarness({
    async chatGetConversation({ id }) {
      await ask(() => {});
      const row = rows.get(id) ?? null;
      if (!row) tell("deleted", id);
      return row;
    },
    chatListConversations: (cursor = "9", agentId) =>
      ask(() => {
        const all = [...rows.values()]
          .filter((row) => row.updatedAt < cursor && (!agentId || row.agentId === agentId))
          .sort((a, b) => Number(b.updatedAt) - Number(a.updatedAt));
        const items = all.slice(0, PAGE);
        return listOf(items, all.length > PAGE ? items.at(-1)?.updatedAt : null);
      }),
  });

  let isDeaf = false;
  const hear: typeof tell = async (type, id) => {
    if (!isDeaf) await tell(type, id);
  };
  const hearAgain = () => {
    isDeaf = false;
    return hear("resynced", "*");
  };
  const ends: (() => void)[] = [];
  const steps: (() => unknown)[] = [
    () => hear("changed", put(any(rows.values()) ?? summary())),
    () => hear("changed", make()),
    () => {
      const id = any(rows.keys()) ?? "";
      rows.delete(id);
      return hear("deleted", id);
    },
    async () => {
      if (isDeaf) await hearAgain();
      else isDeaf = true;
    },
    () => {
      isRefusing = !isRefusing;
    },
    () => chat.get().loadConversations(),
    () => chat.get().loadMoreConversations(),
    () => {
      const [agentId, cursor] = any(Object.entries(chat.get().agentCursors)) ?? [];
      return agentId && cursor && chat.get().loadOlderChatsOf(agentId);
    },
    () => void ends.push(chat.get().followChatsOf(any("abc") ?? "")),
    () => ends.pop()?.(),
  ];
  const take = (step: (() => unknown) | undefined) =>
    void Promise.resolve(step?.()).catch(() => {});
  const answerOne = async () => {
    const next = any(underWay);
    if (next) underWay.delete(next);
    next?.();
    await turn();
  };

  for (let step = 0; step < 40; step += 1) {
    take(any(steps));
    while (draw() < 0.6) await answerOne();
  }
  isRefusing = false;
  take(hearAgain);
  while (underWay.size > 0 || chat.nextWait() !== null) {
    while (underWay.size > 0) await answerOne();
    await chat.advance(chat.nextWait() ?? 0);
  }

  const { conversations, nextConversationCursor, agentCursors } = chat.get();
  const isReached = ({ agentId, updatedAt }: ConversationSummary) =>
    [nextConversationCursor, agentCursors[agentId]].some(
      (end) => end === null || (end && updatedAt >= end),
    );
  const known = new Set(conversations.map(({ id }) => id));
  const missing = [...rows.values()].filter((row) => isReached(row) && !known.has(row.id));
  const old = conversations.filter((row) => rows.get(row.id)?.revision !== row.revision);
  return [...missing.map(({ id }) => `lacks ${id}`), ...old.map(({ id }) => `has an old ${id}`)];
}
