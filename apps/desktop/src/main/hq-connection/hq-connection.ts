import type { GatewayConnectionProfile } from "../../shared/hq.ts";
import type { PushToPage } from "../lib/push-to-page.ts";
import type { SettingsStore } from "../settings/settings-store.ts";
import { createActiveHq, type LocalHq } from "./active-hq/active-hq.ts";
import type { RemoteGatewaySecrets } from "./active-hq/endpoint.ts";
import { createChatRuntime } from "./chat/chat-runtime.ts";
import { createChatService } from "./chat/chat-service.ts";
import { readCoarseLocation } from "./chat/coarse-location.ts";
import { createConversationCaches } from "./conversations/conversation-cache.ts";
import { createConversationController } from "./conversations/conversation-controller.ts";
import { createBrowserViewClient } from "./sockets/browser-view.ts";

export type HqConnection = ReturnType<typeof createHqConnection>;

/** Everything between the application and its HQ, for the application's whole life. */
export function createHqConnection(deps: {
  local: LocalHq;
  settings: Pick<SettingsStore, "get" | "set">;
  remoteSecrets(profile: GatewayConnectionProfile): Promise<RemoteGatewaySecrets | undefined>;
  /** The application's data folder; the conversation cache lies in it. */
  dataDir: string;
  system: { getLocale(): string; getLocaleCountryCode(): string };
  push: PushToPage;
}) {
  const { settings, push } = deps;
  const activeHq = createActiveHq(deps);
  const conversations = createConversationController();
  const readLocation = () => readCoarseLocation(deps.system);
  const chat = createChatService({ conversations, push, readLocation });
  const caches = createConversationCaches(deps.dataDir);
  const cacheOf = caches.of;
  const runtime = createChatRuntime({ activeHq, settings, conversations, chat, cacheOf, push });
  const browserView = createBrowserViewClient({
    endpoint: activeHq.endpoint,
    findConversation: conversations.find,
    push,
  });
  return {
    activeHq,
    runtime,
    chat,
    conversations,
    browserView,
    /** The main window's page begins anew or is gone. */
    releasePage(): void {
      browserView.stop();
      chat.releasePage();
    },
    /** For the end of the application; the HQ runs on. */
    async close(): Promise<void> {
      await chat.drainBackgroundTasks();
      runtime.dispose();
      browserView.stop();
      await caches.flush();
    },
  };
}
