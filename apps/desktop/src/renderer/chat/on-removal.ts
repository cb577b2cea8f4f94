import type { ChatState } from "../chat-state/chat-store/state.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";

type Removal = NonNullable<ChatState["lastRemoval"]>;

/** Lets go of what the page keeps for a conversation once that is gone for good. */
export function onRemoval(forget: (removal: Removal) => void): void {
  useChatStore.subscribe(({ lastRemoval }, before) => {
    if (lastRemoval && lastRemoval !== before.lastRemoval) forget(lastRemoval);
  });
}
