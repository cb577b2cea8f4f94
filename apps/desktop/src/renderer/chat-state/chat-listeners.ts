import type { BridgeApi } from "../../shared/bridge-api.ts";
import { api } from "../lib/api.ts";
import type { ChatStore } from "./chat-store/state.ts";
import { useChatStore } from "./use-chat-store.ts";

let isListening = false;

/** Connects the main process's pushes with the chat store, once for the life of the page. */
export function initChatListeners(): void {
  if (isListening) return;
  isListening = true;
  listenToChat(api, useChatStore.getState);
  window.addEventListener("online", () => useChatStore.getState().retryReconnect());
}

export function listenToChat(bridge: BridgeApi, store: () => ChatStore): void {
  // What a frame or an invalidation fails for, the store has noted itself by then.
  const ignoreFailure = () => {};
  bridge.onChatFrame((frame) => void store().applyFrame(frame).catch(ignoreFailure));
  bridge.onChatBrowserSession((frame) => store().applyBrowserSession(frame));
  bridge.onChatSubagentProgress((frame) => store().applySubagentProgress(frame));
  bridge.onChatCommandError((issue) => store().handleCommandIssue(issue));
  bridge.onChatConnectionError((issue) => store().handleConnectionIssue(issue));
  bridge.onChatReconnectNow(() => store().retryReconnect());
  bridge.onChatConversationInvalidated(
    (invalidation) => void store().invalidateConversation(invalidation).catch(ignoreFailure),
  );
}
