import type { RefObject } from "react";
import { EVERY_CONVERSATION } from "../../shared/conversations.ts";
import { isOffline } from "../chat-state/chat-store/offline.ts";
import {
  CONVERSATION_RECONNECT_GAVE_UP_MESSAGE,
  concerns,
} from "../chat-state/chat-store/reopening.ts";
import { useChatStore } from "../chat-state/use-chat-store.ts";
import { Banner } from "../ui/banner.tsx";
import { Button } from "../ui/button.tsx";
import { OfflineBanner } from "./offline-banner.tsx";
import { useSelectedChat } from "./selected-chat.ts";
import { takeFocus } from "./take-focus.ts";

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
      key={failure}
      // What is still typed for a chat that has gone must not be written into the next one.
      ref={takeFocus}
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
  const isGone = useChatStore(isOffline);
  const isUnlisted = useChatStore((state) => state.conversationAuthority === "unresolved");
  const error = useChatStore((state) => state.conversationError);

  // A list that was refused has a reason of its own, and without it nothing can be written.
  const isWithoutList = !chat?.row || (isUnlisted && !issue);
  if (isWithoutList && error && !isGone) return <Banner tone="warn">{error}</Banner>;
  const isOfHq = issue?.conversation.id === EVERY_CONVERSATION.id;
  const offlineBanner = (
    <OfflineBanner
      isOffline={isGone || isOfHq}
      reason={isOfHq ? issue.message : undefined}
      messageBox={messageBox}
    />
  );
  if (!chat) return offlineBanner;

  const tryAgain = () => {
    if (issue) useChatStore.getState().retryReconnect(issue.conversation);
    messageBox.current?.focus();
  };
  const hasGivenUp = issue?.message === CONVERSATION_RECONNECT_GAVE_UP_MESSAGE;
  const issueBanner = issue && (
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
  );
  return (
    <>
      {chat.row && (isOfHq ? offlineBanner : (issueBanner ?? offlineBanner))}
      {chat.isRemote && <Banner>Active on another device</Banner>}
    </>
  );
}
