import type { RefObject } from "react";
import {
  CONVERSATION_RECONNECT_GAVE_UP_MESSAGE,
  concerns,
} from "../chat-state/chat-store/reopening.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { Banner } from "../ui/banner.tsx";
import { Button } from "../ui/button.tsx";
import { useSelectedChat } from "./selected-chat.ts";

interface BannersProps {
  messageBox: RefObject<HTMLElement | null>;
}

/** What stands between the user and the conversation. */
export function Banners({ messageBox }: BannersProps) {
  return (
    <>
      <SelectionFailure messageBox={messageBox} />
      <ConnectionBanners messageBox={messageBox} />
    </>
  );
}

function SelectionFailure({ messageBox }: BannersProps) {
  const failure = useChatStore((state) => state.selectionFailure);
  if (!failure) return null;
  const dismiss = () => {
    useChatStore.getState().dismissSelectionFailure();
    messageBox.current?.focus();
  };
  return (
    <Banner
      tone="warn"
      action={
        <Button size="small" onClick={dismiss}>
          Dismiss
        </Button>
      }
    >
      {failure}
    </Banner>
  );
}

function ConnectionBanners({ messageBox }: BannersProps) {
  const chat = useSelectedChat();
  const issue = useChatStore(({ connectionIssue, selectedConversationRef }) =>
    connectionIssue && concerns(connectionIssue, selectedConversationRef) ? connectionIssue : null,
  );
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
