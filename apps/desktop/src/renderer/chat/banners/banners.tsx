import { EVERY_CONVERSATION } from "../../../shared/conversations.ts";
import { isOffline } from "../../chat-state/chat-store/offline.ts";
import { concerns } from "../../chat-state/chat-store/reopening.ts";
import { useChatStore } from "../../chat-state/use-chat-store.ts";
import { focusIfLost } from "../../hands/use-focus-after.ts";
import { Banner } from "../../ui/banner.tsx";
import { Button } from "../../ui/button.tsx";
import type { SelectedChat } from "../selected-chat.ts";
import { OfflineBanner } from "./offline-banner.tsx";

interface BannersProps {
  chat: SelectedChat | null;
}

/** What stands between the user and the conversation. */
export function Banners({ chat }: BannersProps) {
  return (
    <>
      <SelectionFailure />
      <ConnectionBanners chat={chat} />
    </>
  );
}

function SelectionFailure() {
  const failure = useChatStore((state) => state.selectionFailure);
  const dismiss = useChatStore.getState().dismissSelectionFailure;
  if (!failure) return null;
  return (
    <Banner
      key={failure}
      // What is still typed for a chat that has gone must not be written into the next one.
      ref={focusIfLost}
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

function ConnectionBanners({ chat }: BannersProps) {
  const issue = useChatStore(({ connectionIssue, selectedKey }) =>
    connectionIssue && concerns(connectionIssue, selectedKey) ? connectionIssue : null,
  );
  const isGone = useChatStore(isOffline);
  const isUnlisted = useChatStore((state) => state.conversationAuthority === "unresolved");
  const listFailure = useChatStore((state) => state.listFailure);

  // A list that was refused has a reason of its own, and without it nothing can be written.
  const isWithoutList = !chat?.row || (isUnlisted && !issue);
  const reason = issue?.message ?? listFailure;
  if (isWithoutList && reason && !isGone) return <Banner tone="warn">{reason}</Banner>;
  const isOfHq = issue?.conversation.id === EVERY_CONVERSATION.id;
  const banner =
    issue && !isOfHq ? (
      <Banner
        tone="warn"
        action={
          issue.hasGivenUp && (
            <Button
              size="small"
              onClick={() => useChatStore.getState().retryReconnect(issue.conversation.id)}
            >
              Try again
            </Button>
          )
        }
      >
        {issue.message}
      </Banner>
    ) : (
      <OfflineBanner isOffline={isGone || isOfHq} reason={issue?.message} />
    );
  return (
    <>
      {(!chat || chat.row) && banner}
      {chat?.isRemote && <Banner>Active on another device</Banner>}
    </>
  );
}
