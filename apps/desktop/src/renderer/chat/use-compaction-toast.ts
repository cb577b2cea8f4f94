import { useEffect, useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import type { ChatState } from "../chat-state/chat-store/state.ts";
import { newestReply } from "../chat-state/projection/replies.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { showToast } from "./toasts.tsx";

/** Tells when the agent's memory is condensed while the user looks on, not when an old chat opens. */
export function useCompactionToast(): void {
  const now = useChatStore(useShallow(lastCompactionOnShow));
  const last = useRef(now);
  useEffect(() => {
    const before = last.current;
    last.current = now;
    const { key, latest, isFailure } = now;
    if (!latest || latest === before.latest || key !== before.key || !before.isOpen) return;
    showToast("compaction", {
      text: isFailure
        ? "Context overflow — older turns summarized"
        : "Context compacted — older turns summarized",
      isFailure,
    });
  }, [now]);
}

function lastCompactionOnShow({ selectedKey, projections, subscribedConversations }: ChatState) {
  const key = selectedKey ?? "";
  const projection = projections[key];
  const reply = projection && newestReply(projection);
  const all = reply?.content.events.filter(({ type }) => type === "context_compacted") ?? [];
  return {
    key,
    // Until it is live it shows how it was left.
    isOpen: key in subscribedConversations,
    // A reply that is read again has other events, which tell the same.
    latest: all.length > 0 && `${reply?.turnId} ${all.length}`,
    isFailure: all.at(-1)?.overflow === true,
  };
}
