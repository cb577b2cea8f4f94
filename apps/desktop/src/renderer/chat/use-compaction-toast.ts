import { useEffect, useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import type { ChatState } from "../chat-state/chat-store/state.ts";
import { keyOrNull } from "../chat-state/conversation-keys.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { reduceGrowing } from "../lib/growing-lists.ts";
import { showToast } from "./toasts.tsx";

/** Tells when the agent's memory is condensed while the user looks on, not when an old chat opens. */
export function useCompactionToast(): void {
  const now = useChatStore(useShallow(newestReply));
  const last = useRef(now);

  useEffect(() => {
    const before = last.current;
    last.current = now;
    if (!now.key || now.key !== before.key || !before.isOpen) return;
    const known = now.replyId === before.replyId ? before.compactions : 0;
    if (now.compactions <= known) return;
    showToast("compaction", {
      text: now.isOverflow
        ? "Context overflow — older turns summarized"
        : "Context compacted — older turns summarized",
      isFailure: now.isOverflow,
    });
  }, [now]);
}

function newestReply({ selectedConversationRef, projections }: ChatState) {
  const key = keyOrNull(selectedConversationRef);
  const projection = key === null ? undefined : projections[key];
  const entry = projection?.timeline.findLast(({ kind }) => kind === "assistant_segment");
  const replyId = entry?.kind === "assistant_segment" ? entry.assistantMessageId : "";
  const compactions = compactionsIn(projection?.liveSegments.get(replyId)?.events ?? []);
  return {
    key,
    isOpen: projection !== undefined,
    replyId,
    compactions: compactions.length,
    isOverflow: compactions.at(-1)?.overflow === true,
  };
}

const compactionsIn = reduceGrowing<MobileAgentEvent, readonly MobileAgentEvent[]>(
  (found, event) => (event.type === "context_compacted" ? [...found, event] : found),
  [],
);
