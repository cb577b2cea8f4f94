import { useWrite } from "../../asking/use-write.ts";
import type { ConversationKey } from "../../chat-state/conversation-keys.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { Button } from "../../ui/button.tsx";
import { FailureLine } from "../../ui/failure-line.tsx";

interface ArchivedChatBarProps {
  conversation: ConversationKey;
  /** The chats of an agent that was removed stay archived. */
  canRestore: boolean;
}

/** Stands in place of the message box. */
export function ArchivedChatBar({ conversation, canRestore }: ArchivedChatBarProps) {
  const { busy: isPending, failure: refusal, run } = useWrite(["The chat", "restored"]);
  const restore = () =>
    run(async () => {
      const refusal = await useChatStore.getState().restoreConversation(conversation, "bar");
      if (refusal) throw new Error(refusal.sentence);
    });

  return (
    <div className="flex flex-col gap-2 rounded-card bg-panel px-4 py-3 ring-1 ring-line ring-inset">
      <div className="flex min-h-8 items-center gap-3 text-ink-muted">
        <p className="min-w-0 flex-1">
          {canRestore
            ? "This chat is archived. Restore it to continue."
            : "This chat is archived. Its agent was removed, so it stays archived."}
        </p>
        {canRestore && (
          <Button onClick={restore} busy={isPending}>
            {isPending ? "Restoring…" : "Restore"}
          </Button>
        )}
      </div>
      <FailureLine>{refusal}</FailureLine>
    </div>
  );
}
