import type {
  ConversationBootstrap,
  ConversationSummary,
} from "../../../../shared/conversations.ts";
import { accepted, bootstrap, c1, listOf, summary } from "../../testing/fixtures.ts";
import type { ChatApi, ChatDependencies } from "../context.ts";
import { createChatStore } from "../store.ts";

/** The real store with a scripted HQ behind its bridge and a clock that the test turns. */
export function chatHarness(changes: Partial<ChatApi> = {}) {
  const hq = {
    conversations: [summary()] as ConversationSummary[],
    bootstrap: bootstrap() as ConversationBootstrap,
  };
  const rowOf = (id: string) => hq.conversations.find((row) => row.id === id) ?? null;

  const bridge: { -readonly [Method in keyof ChatApi]?: ChatApi[Method] } = {
    chatListConversations: async () => listOf(hq.conversations),
    chatGetConversation: async ({ id }) => rowOf(id),
    chatGetInitialState: async ({ id }) => ({
      ...hq.bootstrap,
      conversation: rowOf(id) ?? summary({ id }),
    }),
    chatSubscribeConversation: async () => {},
    chatUnsubscribeConversation: async () => {},
    chatSend: async (_, turnId) => accepted(turnId, hq.bootstrap.throughSeq + 1),
    chatCancel: () => {},
    chatAnswerQuestion: () => {},
    subagentsList: async () => [],
    ...changes,
  };
  /** Every call of a bridge method, newest last. */
  const calls: [method: string, ...args: unknown[]][] = [];
  const spied = new Proxy(bridge as ChatApi, {
    get: (methods, name: keyof ChatApi) => {
      const method = methods[name] as ((...args: unknown[]) => unknown) | undefined;
      return (...args: unknown[]) => {
        calls.push([name, ...args]);
        if (!method) throw new Error(`The test gives no answer to ${name}`);
        return method(...args);
      };
    },
  });

  const waits: { at: number; run: () => void }[] = [];
  let time = Date.parse("2026-01-05T12:00:00.000Z");
  let draws: (() => void)[] = [];
  let ids = 0;
  const tracked: Parameters<ChatDependencies["track"]>[] = [];
  let followed = 0;

  const store = createChatStore({
    chat: spied,
    now: () => time,
    after(delayMs, run) {
      const wait = { at: time + delayMs, run };
      waits.push(wait);
      return () => void waits.splice(waits.indexOf(wait), waits.includes(wait) ? 1 : 0);
    },
    beforeNextFrame: (run) => void draws.push(run),
    randomId: () => `id-${++ids}`,
    track: (...event) => void tracked.push(event),
    followers: () => [{ refreshAll: () => void followed++, refreshForConversation: () => {} }],
  });

  function drawNow(): void {
    const due = draws;
    draws = [];
    for (const run of due) run();
  }

  return {
    hq,
    bridge,
    calls,
    callsOf: (method: keyof ChatApi) => calls.filter(([name]) => name === method),
    /** Usage events, newest last. */
    tracked,
    /** How often the other stores were asked to read everything again. */
    followed: () => followed,
    store,
    get: store.getState,
    drawNow,
    /** The next animation frame, and all that follows from it. */
    async draw() {
      drawNow();
      await settle();
    },
    /** Milliseconds until the next timer fires, or null when none waits. */
    nextWait: () => (waits.length === 0 ? null : Math.min(...waits.map(({ at }) => at)) - time),
    async advance(ms: number) {
      const end = time + ms;
      for (;;) {
        const next = waits.toSorted((a, b) => a.at - b.at)[0];
        if (!next || next.at > end) break;
        waits.splice(waits.indexOf(next), 1);
        time = next.at;
        next.run();
        await settle();
      }
      time = end;
    },
    /** The chat screen shows the conversation "c1". */
    async openChat() {
      await store.getState().loadConversations();
      store.getState().retainMainChatSurface();
      await store.getState().selectConversation(c1);
    },
  };
}

/** Lets everything run that only waits for answers which are there already. */
export const settle = () => new Promise<void>((resolve) => setTimeout(resolve));

export const apiError = (code: string, more: Readonly<Record<string, unknown>> = {}) =>
  Object.assign(new Error(`HQ: ${code}`), {
    apiError: { code, error: `HQ: ${code}`, retryable: true, ...more },
  });
