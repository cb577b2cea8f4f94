import { X } from "lucide-react";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { useWhileTrue } from "../../lib/once-untrue.ts";
import { IconButton } from "../../ui/icon-button.tsx";
import { Notice } from "../../ui/notice.tsx";

/** Why the last thing that was asked of a sub-agent didn't happen. */
export function SubagentNotice({ subagentId }: { subagentId: string }) {
  const notice = useWhileTrue(useChatStore(({ subagentUi }) => subagentUi[subagentId]?.notice));
  if (!notice) return null;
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
    <Notice tone="bad" role="status" action={dismiss}>
      {notice}
    </Notice>
  );
}
