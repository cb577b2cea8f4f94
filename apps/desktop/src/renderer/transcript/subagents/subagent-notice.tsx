/*
 * Draws the notice that the chat store keeps for one sub-agent, with a button that asks the store
 * to dismiss it.
 */
import { X } from "lucide-react";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { FailureNotice } from "../../ui/failure-notice.tsx";
import { IconButton } from "../../ui/icon-button.tsx";

/** Why the last thing that was asked of a sub-agent didn't happen. */
export function SubagentNotice({ subagentId }: { subagentId: string }) {
  // A sub-agent without an entry in the store reads as undefined, and that is then the content
  // handed to FailureNotice.
  const notice = useChatStore(({ subagentUi }) => subagentUi[subagentId]?.notice);
  const dismiss = (
    <IconButton
      label="Dismiss"
      size="small"
      className="-my-1 -mr-1.5"
      onClick={() => useChatStore.getState().dismissSubagentNotice(subagentId)}
    >
      <X />
    </IconButton>
  );
  return (
    <FailureNotice role="status" action={dismiss}>
      {notice}
    </FailureNotice>
  );
}
