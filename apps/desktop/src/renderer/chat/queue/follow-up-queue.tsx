import { useEffect } from "react";
import { useShallow } from "zustand/react/shallow";
import type { PendingInput } from "../../../shared/chat-frames.ts";
import { ipcErrorMessage } from "../../asking/ipc-error.ts";
import { useRefusal } from "../../asking/use-refusal.ts";
import { queuedFollowUps } from "../../chat-state/projection/order.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { useUnderWay } from "../../hq-state/use-under-way.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";
import { SectionHeading } from "../../ui/section-heading.tsx";
import { messageBox } from "../keyboard/keyboard-home.ts";
import type { SelectedChat } from "../selected-chat.ts";
import { reopenEdits, rescueEdits } from "./follow-up-editors.ts";
import { FollowUpRow } from "./follow-up-row.tsx";

/** The messages that the HQ holds until the running reply has ended. */
export function FollowUpQueue({ chat }: { chat: SelectedChat }) {
  const { key } = chat;
  const items = useChatStore(
    useShallow(({ projections }) => queuedFollowUps(projections[key]?.inputs.values() ?? [])),
  );
  const isPaused = useChatStore((state) => state.projections[key]?.queuePaused ?? false);

  useEffect(() => {
    const queued = items.filter(({ state }) => state === "queued");
    reopenEdits(key, queued);
    const queuedIds = queued.map(({ inputId }) => inputId);
    if (rescueEdits(key, queuedIds)) focusIfLost(messageBox.current);
  }, [key, items]);

  // Why a change failed goes with the queue that it is about.
  if (items.length === 0 && !isPaused) return null;
  return <Queue items={items} isPaused={isPaused} chat={chat} />;
}

interface QueueProps {
  items: readonly PendingInput[];
  isPaused: boolean;
  chat: SelectedChat;
}

function Queue({ items, isPaused, chat: { key } }: QueueProps) {
  const [isResuming, run] = useUnderWay(`resumption ${key}`);
  const [failure, say] = useRefusal(["The Follow Ups", "changed"]);

  const report = (error: unknown) => {
    if (error === null) return say(null);
    const reason = ipcErrorMessage(error) || "Unable to update this Follow Up.";
    say(reason, reason, error);
  };
  const resume = () => {
    report(null);
    run(() => useChatStore.getState().resumeFollowUps(key).catch(report));
  };

  return (
    <section
      aria-label="Follow Up queue"
      className="flex max-h-[min(20rem,40vh)] min-h-20 flex-col rounded-card bg-panel ring-1 ring-line ring-inset"
    >
      <header className="flex min-h-10 shrink-0 items-center gap-3 px-3.5 py-1">
        <SectionHeading className="flex-1">Follow-ups ({items.length})</SectionHeading>
        {isPaused && (
          <>
            <p role="status" className="text-small text-warn">
              Follow Ups paused
            </p>
            <Button size="small" busy={isResuming} onClick={resume}>
              Resume Follow Ups
            </Button>
          </>
        )}
      </header>
      <FailureLine className="mb-2 max-h-20 shrink-0 overflow-y-auto px-3.5">{failure}</FailureLine>
      {items.length > 0 && (
        <ul className="min-h-0 overflow-y-auto border-line border-t">
          {items.map((item, index) => (
            <FollowUpRow
              key={item.inputId}
              item={item}
              position={`position ${index + 1} of ${items.length}`}
              conversation={key}
              report={report}
            />
          ))}
        </ul>
      )}
    </section>
  );
}
