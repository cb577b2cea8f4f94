import { useEffect } from "react";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import { plural } from "../../words/plural.ts";

/** Opens the thread that a message belongs to, and reads it if nobody has yet. */
export function ThreadLink({ threadId }: { threadId: string }) {
  const count = useThreadStore(({ details }) => details[threadId]?.thread.messageCount);
  const isKnown = useThreadStore(({ details }) => threadId in details);
  useEffect(() => {
    if (!isKnown) void useThreadStore.getState().load(threadId);
  }, [threadId, isKnown]);
  return (
    <button
      type="button"
      onClick={() => useThreadStore.getState().openPanel(threadId)}
      className="rounded-small hover:text-ink"
    >
      {count ? `Thread · ${plural(count, "message")}` : "Thread"}
    </button>
  );
}
