/*
 * Joins the page's chat store to a test HQ through the real bridge and connection code, all in one
 * process. Calls go from the store through the bridge to the registered channels and on to the HQ;
 * pushes come back through an event emitter. Values are cloned at that border, as between
 * Electron's processes. The result offers the store and the helpers with which tests wait for the
 * transcript and read it.
 */
import { EventEmitter } from "node:events";
import { join } from "node:path";
import { vi } from "vitest";
import { BEARERS, startTestHq } from "../../../hq/src/testing/test-hq.ts";
import { buildBridge } from "../bridge/build-bridge.ts";
import { createHqConnection } from "../main/hq-connection/hq-connection.ts";
import { memorySettings } from "../main/hq-connection/testing/development-hq.ts";
import { registerHqChannels } from "../main/ipc/hq-channels.ts";
import { createPageCalls } from "../main/ipc/testing/page-calls.ts";
import { listenToChat } from "../renderer/chat-state/chat-listeners.ts";
import { createChatStore } from "../renderer/chat-state/chat-store/store.ts";
import { withErrors } from "../renderer/lib/api.ts";
import type { BridgeApi } from "../shared/bridge-api.ts";
import { bridge } from "../shared/bridge-contract.ts";

export type LiveChat = Awaited<ReturnType<typeof startLiveChat>>;

/** The page's chat store on the real bridge, main process and HQ, with a new chat selected. */
export async function startLiveChat() {
  const hq = await startTestHq();
  const pushes = new EventEmitter();
  const connection = createHqConnection({
    local: {
      // The two ports are taken from the addresses of the running HQ, so no fixed port is needed.
      ports: async () => ({
        managementPort: portOf(hq.baseUrl),
        channelPort: portOf(hq.chatAddress("")),
      }),
      managementToken: async () => BEARERS.management,
      chatToken: async () => BEARERS.chat,
      client: async () => hq.client,
    },
    settings: memorySettings(),
    remoteSecrets: async () => undefined,
    dataDir: join(hq.dataDir, "desktop"),
    system: { getLocale: () => "de", getLocaleCountryCode: () => "" },
    // The clone keeps page and main process from sharing objects, and throws on what can't be
    // cloned, such as a function. The empty object takes the place of Electron's event.
    push: ({ channel }, ...args) => void pushes.emit(channel, {}, ...structuredClone(args)),
  });
  const { channels, invoke } = createPageCalls();
  registerHqChannels(channels, connection, {
    onAgentsCounted: () => {},
    onSignInChanged: () => {},
    saveCredential: async () => {},
    onCredentialsListed: () => {},
  });

  const calls: string[] = [];
  const answers: Promise<unknown>[] = [];
  let isClosed = false;
  const bridgeOfPage: BridgeApi = {
    testLabel: null,
    accountKey: "",
    ...buildBridge(bridge, {
      async invoke(channel, ...args) {
        // The store may still have timers running after a test. Their calls stay pending for good,
        // so they neither reach the closed connection nor fail.
        if (isClosed) return new Promise(() => {});
        calls.push(channel);
        const answer = Promise.resolve(invoke(channel, ...structuredClone(args)));
        // Kept so that close can wait for calls still under way.
        answers.push(answer);
        return structuredClone(await answer);
      },
      send: (channel, ...args) => void invoke(channel, ...structuredClone(args)),
      on: (channel, listener) => pushes.on(channel, listener),
      removeListener: (channel, listener) => pushes.off(channel, listener),
    }),
  };
  const api = withErrors(() => bridgeOfPage);
  const store = createChatStore({
    chat: api,
    now: Date.now,
    after(delayMs, run) {
      const timer = setTimeout(run, delayMs);
      return () => clearTimeout(timer);
    },
    // About one frame at 60 a second, by timer, since no browser draws here.
    beforeNextFrame: (run) => void setTimeout(run, 16),
    randomId: () => crypto.randomUUID(),
    track: () => {},
    followers: () => [],
  });
  // Listening starts before the connection does, so its first pushes aren't missed.
  listenToChat(api, store.getState);

  await connection.runtime.connect();
  const { loadConversations, retainMainChatSurface, createConversation } = store.getState();
  await loadConversations();
  retainMainChatSurface();
  const [agent] = await api.agentsList();
  const conversation = await createConversation(agent?.id ?? "");
  const chat = conversation.id;
  // Read anew on each call, because the store's state is replaced as it changes.
  const projection = () => store.getState().projections[chat];

  return {
    hq,
    conversation,
    chat,
    get: store.getState,
    projection,
    /** As after a sleep, or when the HQ is healthy again. */
    reconnect: connection.runtime.connect,
    // Counts the requests for a chat's full state; tests compare it before and after to see that a
    // new read began.
    reads: () => calls.filter((channel) => channel === "chat:getInitialState").length,
    /** What the transcript shows, from top to bottom. */
    shown: () =>
      (projection()?.timeline ?? []).map((entry) => {
        // Inputs and messages lie in separate maps, and the timeline gives their order. An
        // assistant's events are joined into one line, those without text adding nothing.
        if (entry.kind === "input") return `> ${projection()?.inputs.get(entry.inputId)?.text}`;
        const content = projection()?.messages.get(entry.messageId)?.content;
        return content?.type === "assistant"
          ? `< ${content.events.map(({ text }) => text ?? "").join("")}`
          : `> ${content?.text}`;
      }),
    // Rejects when the condition isn't truthy within 8 seconds. The last step drops the value, so
    // callers get none.
    until: (condition: () => unknown) =>
      vi.waitUntil(condition, { interval: 5, timeout: 8000 }).then(() => {}),
    async close() {
      // The order matters: new calls stop first, then the connection closes, then open calls end,
      // and only then is the HQ removed with its folder.
      isClosed = true;
      await connection.close();
      // The last read may still be writing its cache.
      await Promise.allSettled(answers);
      hq.remove();
    },
  };
}

/**
 * An address with its scheme's default port gives 0, since URL leaves that port empty.
 */
const portOf = (address: string): number => Number(new URL(address).port);
