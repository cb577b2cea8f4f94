import type { RefObject } from "react";
import { CONVERSATION_RECONNECT_GAVE_UP_MESSAGE } from "../chat-state/chat-store/reopening.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { Banner } from "../ui/banner.tsx";
import { Button } from "../ui/button.tsx";
import { useSelectedChat } from "./selected-chat.ts";

/** What stands between the user and the conversation. */
export function Banners({ messageBox }: { messageBox: RefObject<HTMLElement | null> }) {
  const chat = useSelectedChat();
  const issue = useChatStore((state) => state.connectionIssue);
  const isOnline = useChatStore((state) => state.gatewayOnline);
  const error = useChatStore((state) => state.conversationError);

  if (!chat) return error && <Banner tone="warn">{error}</Banner>;

  const tryAgain = () => {
    if (issue) useChatStore.getState().retryReconnect(issue.conversation);
    messageBox.current?.focus();
  };
  const hasGivenUp = issue?.message === CONVERSATION_RECONNECT_GAVE_UP_MESSAGE;
  return (
    <>
      {chat.row && issue && (
        <Banner
          tone="warn"
          action={
            hasGivenUp && (
              <Button size="small" onClick={tryAgain}>
                Try again
              </Button>
            )
          }
        >
          {issue.message}
        </Banner>
      )}
      {chat.row && !issue && !isOnline && (
        <Banner tone="warn">HQ offline — cached conversations are read-only.</Banner>
      )}
      {chat.isRemote && <Banner>Active on another device</Banner>}
    </>
  );
}
