import { useEffect, useRef } from "react";
import { useShallow } from "zustand/react/shallow";
import type { MobileAgentEvent } from "../../shared/chat-frames.ts";
import type { ChatState } from "../chat-state/chat-store/state.ts";
import { newestReply } from "../chat-state/projection/replies.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { reduceGrowing } from "../lib/growing-lists.ts";
import { showToast } from "./toasts.tsx";

/** Tells when the agent's memory is condensed while the user looks on, not when an old chat opens. */
export function useCompactionToast(): void {
  const now = useChatStore(useShallow(compactionsOnShow));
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

function compactionsOnShow({ selectedKey, projections }: ChatState) {
  const key = selectedKey;
  const projection = key === null ? undefined : projections[key];
  const reply = projection && newestReply(projection);
  const compactions = compactionsIn(reply?.content.events ?? []);
  return {
    key,
    isOpen: projection !== undefined,
    replyId: reply?.id,
    compactions: compactions.length,
    isOverflow: compactions.at(-1)?.overflow === true,
  };
}

const compactionsIn = reduceGrowing<MobileAgentEvent, readonly MobileAgentEvent[]>(
  (found, event) => (event.type === "context_compacted" ? [...found, event] : found),
  [],
);
