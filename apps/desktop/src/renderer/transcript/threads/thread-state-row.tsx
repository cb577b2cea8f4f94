/*
 * Draws what follows a thread's messages: a muted line when it is closed, a card when it is
 * paused, and otherwise nothing. The thread and its pending action come from useThread, whose act
 * the thread buttons call; opening the panel and retrying go straight to the thread store.
 */
import { CircleOff, CirclePause } from "lucide-react";
import { useThreadStore } from "../../chat-state/thread-store.ts";
import {
  THREAD_CLOSED_SENTENCE,
  threadResumeNote,
  threadSentence,
} from "../../chat-state/thread-words.ts";
import { Button } from "../../ui/button.tsx";
import { ReadFailure } from "../../ui/read-state.tsx";
import { MutedRow } from "../messages/muted-row.tsx";
import { ThreadButtons } from "./thread-buttons.tsx";
import { useThread } from "./use-thread.ts";

/** Stands after the last message of a thread that doesn't go on by itself. */
export function ThreadStateAfter({ threadId }: { threadId: string }) {
  // Without a detail, both checks on the state below fail and nothing is drawn. An error is shown
  // only inside the card of a paused thread.
  const { detail, agentNames, pending, error, act } = useThread(threadId);
  const thread = detail?.thread;
  if (thread?.state === "closed") {
    return <MutedRow icon={CircleOff}>{THREAD_CLOSED_SENTENCE}</MutedRow>;
  }
  if (thread?.state !== "paused") return null;

  // Just functions are taken here, so no subscription is needed. getState isn't a hook either, and
  // may therefore stand after the early returns above.
  const { retry, openPanel } = useThreadStore.getState();
  const note = threadResumeNote(thread);
  return (
    <article
      aria-label="Paused thread"
      className="flex gap-2.5 rounded-control bg-panel p-3 ring-1 ring-line ring-inset"
    >
      <CirclePause aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-warn" />
      <div className="min-w-0 flex-1 space-y-2.5">
        <div>
          <p className="wrap-anywhere">{threadSentence(thread, agentNames)}</p>
          {note && <p className="text-ink-faint text-small">{note}</p>}
        </div>
        <div className="flex flex-wrap gap-2">
          <ThreadButtons thread={thread} pending={pending} onAct={act} />
          <Button look="quiet" size="small" onClick={() => openPanel(threadId)}>
            Open thread
          </Button>
        </div>
        {/* Whatever failed, only "Resume" sets the agents going again. */}
        {error && <ReadFailure onRetry={() => retry(threadId)}>{error}</ReadFailure>}
      </div>
    </article>
  );
}
